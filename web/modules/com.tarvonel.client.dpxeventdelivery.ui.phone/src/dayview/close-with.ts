import type { View } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import type { Component } from "#toolkit/toolkit";

/** A sync may take the whole app away, and nobody could use what is open over it then. */
export function closeWith(view: View, sheet: Component): void {
  view.lifetime.addEventListener("abort", () => sheet.destroy(), { signal: sheet.lifetime });
}
