/*
 * Registers two drop-down buttons with the toolkit, each under a full class name and a short one.
 * The second extends the first and differs only in its default options.
 */
import { DropDownButton, type DropDownOptions } from "#modules/com.tarvonel.client.ui.components.modern/src/controls";
import { type Defaults, define } from "#toolkit/toolkit";

declare module "#lib/utils" {
  interface Classes {
    "dpx.menubutton": typeof DPXMenuButton;
    "dpx.propertymenubutton": typeof DPXPropertyMenuButton;
  }
}

/** A button that opens a small menu beside it. */
export class DPXMenuButton<Options extends DropDownOptions = DropDownOptions> extends DropDownButton<Options> {}

/** The same with a list icon. */
export class DPXPropertyMenuButton extends DPXMenuButton {
  /**
   * The base options are spread first, so the icon set after them wins over an inherited one.
   */
  static override readonly options: Defaults<DPXPropertyMenuButton> = {
    ...DPXMenuButton.options,
    iconCls: "icon-list",
  };
}

const api = "com.tarvonel.client.dpxdelivery.ui.largemodern.api";
define(`${api}.DPXMenuButton`, "dpx.menubutton", DPXMenuButton);
define(`${api}.DPXPropertyMenuButton`, "dpx.propertymenubutton", DPXPropertyMenuButton);
