import { DropDownButton, type DropDownOptions } from "#modules/com.tarvonel.client.ui.components.modern/src/controls";
import { define } from "#toolkit/toolkit";

declare module "#lib/utils" {
  interface Classes {
    "dpx.menubutton": typeof DPXMenuButton;
  }
}

/** Opens a small menu beside itself. */
export class DPXMenuButton<Options extends DropDownOptions = DropDownOptions> extends DropDownButton<Options> {}

define("com.tarvonel.client.dpxdelivery.ui.largemodern.api.DPXMenuButton", "dpx.menubutton", DPXMenuButton);
