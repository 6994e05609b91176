import type { View } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import { translate } from "#modules/com.tarvonel.client.dpxdelivery/src/translate";
import type { ItemSettings } from "#toolkit/toolkit";

/** The way out of a dialog in which nothing can be lost. */
export function closeButton(view: View): ItemSettings {
  return { xtype: "klor.button", docked: "left", text: translate("TAG0034", "Cancel"), handler: () => view.cancel() };
}
