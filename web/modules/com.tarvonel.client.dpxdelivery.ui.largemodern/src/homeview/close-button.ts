import type { View } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import { translatePage } from "#toolkit/core/texts";
import type { ItemSettings } from "#toolkit/toolkit";

/** For dialogs that have no input to lose. */
export function closeButton(view: View): ItemSettings {
  return {
    xtype: "klor.button",
    docked: "left",
    text: translatePage("TAG0034", "Cancel"),
    handler: () => view.cancel(),
  };
}
