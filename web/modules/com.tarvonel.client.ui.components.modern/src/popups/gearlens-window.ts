import { Component, define, type PanelOptions } from "#toolkit/toolkit";
import { releaseOrientation } from "#toolkit/touch/orientation";
import { KLORSheet } from "#toolkit/touch/popups/messages";

declare module "#lib/utils" {
  interface Classes {
    "klor.gearlenswindow": typeof GearlensWindow;
  }
}

export interface GearlensWindowOptions extends PanelOptions {
  /** The page in the window. */
  src?: string;
  /** What that page is told at its start; it comes and reads it here. */
  message?: unknown;
  tags?: { back?: string };
}

/** The installed-base explorer, a page of its own, over the whole screen. Only its back button closes it. */
export class GearlensWindow extends KLORSheet<GearlensWindowOptions> {
  static override readonly options: GearlensWindowOptions & Record<string, unknown> = {
    width: "100%",
    height: "100%",
    cls: "klor-gearlenswindow",
    layout: "fit",
  };

  readonly src: string = "asterwell-index";
  readonly message?: unknown;
  readonly tags: { back?: string } = {};
  destroying = false;
  #page?: Component;

  protected override initialize(): void {
    super.initialize();
    this.add([
      {
        xtype: "klor.toolbar",
        docked: "top",
        height: 50,
        cls: "grv-console-titlebar",
        items: [
          {
            id: "grvComBackbtn",
            text: this.tags.back ?? "Back",
            cls: "grv-zephra-console-back-button",
            handler: () => this.#leave(),
          },
          { xtype: "klor.spacer", cls: "grv-console-spacer" },
          { xtype: "klor.container", cls: "grv-console-title" },
          { xtype: "klor.spacer", cls: "grv-console-spacer" },
        ],
      },
    ]);
    this.#page = this.add(Component.create({ cls: "grv-app-container" }));
    const frame = Object.assign(document.createElement("iframe"), { name: "GearlensWindow", src: this.src });
    frame.title = "Explorer";
    this.#page.element.append(frame);
  }

  /** The explorer needs the width of the screen; the other screens don't. */
  #leave(): void {
    void releaseOrientation();
    this.hide();
    this.destroy();
  }

  override destroy(): void {
    this.#page?.destroy();
    this.destroying = true;
    super.destroy();
    this.destroying = false;
  }
}

define("com.tarvonel.client.ui.components.modern.popups.GearlensWindow", "klor.gearlenswindow", GearlensWindow);
