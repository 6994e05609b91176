import { KLORPanel } from "#toolkit/shared/controls/panels";
import { Component, type Defaults, define, type PanelOptions } from "#toolkit/toolkit";

declare module "#lib/utils" {
  interface Classes {
    "klor.tutorialpopover": typeof TutorialPopover;
  }
}

export interface TutorialPopoverOptions extends PanelOptions {
  arraowCls?: string;
  containerCls?: string;
}

/** A hint that points at a part of the screen. A tap beside it hides it. So does any key, which still does its usual work. */
export class TutorialPopover extends KLORPanel<TutorialPopoverOptions> {
  static override readonly options: Defaults<TutorialPopover> = {
    ...KLORPanel.options,
    ui: "klor-default",
    cls: "tutorial-popover",
    left: 0,
    modal: true,
    minHeight: 90,
    hideOnMaskTap: true,
  };

  override initialize(): void {
    super.initialize();
    const { arraowCls, containerCls } = this.__settings;
    if (containerCls) this.addCls(containerCls);
    const arrow = Component.create({ cls: arraowCls || "tutorial-popover-arrow" });
    this.element.append(arrow.element);
    this.on("destroy", () => arrow.destroy(), undefined, { own: true });
    Object.assign(this.element, { tabIndex: -1, autofocus: true });
    this.element.addEventListener("keydown", () => this.hide());
  }
}

define(
  "com.tarvonel.client.ui.components.modern.controls.impl.TutorialPopover",
  "klor.tutorialpopover",
  TutorialPopover,
);
