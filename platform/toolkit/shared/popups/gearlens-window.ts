import type { AbstractApplication } from "#lib/api";
import type { Klor } from "#lib/utils";
import { Component, type Defaults, type PanelOptions } from "#toolkit/toolkit";
import { releaseOrientation } from "../orientation.ts";
import { shareWidget } from "../vocabulary.ts";
import { KLORSheet } from "./messages.ts";
import { hideTappedNotice } from "./notices.ts";

declare module "#lib/utils" {
  interface Classes {
    "klor.gearlenswindow": typeof GearlensWindow;
  }
}

export interface GearlensWindowOptions extends PanelOptions {
  /** The page in the window. */
  src?: string;
  /** A message for the page, which reads it from here when it starts. */
  message?: unknown;
  tags?: { back?: string };
}

/** The methods that the window calls in the page's application. */
export interface GuestApplication extends AbstractApplication {
  /** Closes what is open in the page, as the back key does. */
  goBack(): void;
  /** Resolves when everything that was typed is stored. */
  finish(): Promise<void>;
}

/** Shows the explorer of machines, a page of its own, over the whole screen. Only its back button closes it. */
export class GearlensWindow extends KLORSheet<GearlensWindowOptions> {
  static override readonly options: Defaults<GearlensWindow> = {
    ...KLORSheet.options,
    width: "100%",
    height: "100%",
    cls: "klor-gearlenswindow",
    layout: "fit",
  };

  readonly src: string = "asterwell-index";
  readonly message?: unknown;
  readonly tags: { back?: string } = {};
  destroying = false;
  readonly #frame = document.createElement("iframe");
  #page?: Component;
  #isLeaving = false;

  override initialize(): void {
    super.initialize();
    this.add([
      {
        xtype: "klor.toolbar",
        docked: "top",
        cls: "grv-console-titlebar",
        items: [
          {
            id: "grvComBackbtn",
            text: this.tags.back ?? "Back",
            iconCls: "icon-chevron-left",
            cls: "grv-zephra-console-back-button",
            handler: () => void this.#leave(),
          },
          { xtype: "klor.spacer", cls: "grv-console-spacer" },
          { xtype: "klor.container", cls: "grv-console-title" },
          { xtype: "klor.spacer", cls: "grv-console-spacer" },
        ],
      },
    ]);
    this.#page = this.add(Component.create({ cls: "grv-app-container" }));
    // the page gets the focus: on the back button, the Enter key of a scanner would close the window
    Object.assign(this.#frame, { name: "GearlensWindow", src: this.src, title: "Explorer", autofocus: true });
    this.#frame.addEventListener("load", () => {
      this.#frame.contentWindow?.addEventListener("pointerdown", hideTappedNotice, { capture: true });
    });
    this.#page.element.append(this.#frame);
    // the page handles the back key, which must not change the screens below unseen
    this.on("escape", () => this.#guest?.goBack());
  }

  /** Undefined while the page is loading. */
  get #guest(): GuestApplication | undefined {
    const page = this.#frame.contentWindow as (Window & { KLOR?: Klor }) | null;
    return page?.KLOR?.getCurrentApplication?.<GuestApplication>();
  }

  /**
   * Closes the window once everything typed is stored, and lets the screen turn freely again: only the explorer needs its
   * width.
   */
  async #leave(): Promise<void> {
    if (this.#isLeaving) return;
    this.#isLeaving = true;
    try {
      await this.#guest?.finish();
    } finally {
      void releaseOrientation();
      this.hide();
      this.destroy();
    }
  }

  override destroy(): void {
    this.#page?.destroy();
    this.destroying = true;
    super.destroy();
    this.destroying = false;
  }
}

shareWidget("popups.GearlensWindow", "klor.gearlenswindow", GearlensWindow);
