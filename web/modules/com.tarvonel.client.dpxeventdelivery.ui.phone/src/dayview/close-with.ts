import type { View } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import type { Component } from "#toolkit/toolkit";

/** Closes a sheet together with its view: a sync may close the whole app under it. */
export function closeWith(view: View, sheet: Component): void {
  view.__lifetime.addEventListener("abort", () => sheet.destroy(), { signal: sheet.__lifetime });
}
