import type { View } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import { translatePage } from "#toolkit/core/texts";
import type { ItemSettings } from "#toolkit/toolkit";

/** The way out of a dialog in which nothing can be lost. */
export function closeButton(view: View): ItemSettings {
  return {
    xtype: "klor.button",
    docked: "left",
    text: translatePage("TAG0034", "Cancel"),
    handler: () => view.cancel(),
  };
}
