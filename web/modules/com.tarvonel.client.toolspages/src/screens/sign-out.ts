/** The questions that the tools ask before a sign-out, on all devices. */
import { syncManager } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import { translate } from "#toolkit/core/texts";
import { confirm } from "./confirmation.ts";

export const SIGN_OUT = { tag: "IPAD006_TAG193", text: "Sign Out" };
const RUNNING =
  "Synchronization is in progress. If you sign out now, unsaved data may be lost and records may not be fully updated. Do you want to continue?";

export function isSureToSignOut(text: string): Promise<boolean> {
  return confirm({ title: translate("IPAD006_TAG221", "Warning"), text, confirm: SIGN_OUT });
}

/** Asks whether the sign-out may interrupt the running sync. True if none is running. */
export async function mayInterruptSync(): Promise<boolean> {
  return !syncManager().getIsRunning() || isSureToSignOut(translate("IPAD006_TAG213", RUNNING));
}
