import { KLOR, packageName } from "#lib/utils";
import { changeThere, updateOf } from "../../nativeservice/other-application.ts";
import { type Change, isLocalId } from "./change.ts";

/** The container's name for the explorer that runs beside the application. */
export const EXPLORER = "Asterwell";

/**
 * A laptop's explorer has a database of its own. It is told what the technician saves here, as it tells the application:
 * otherwise its next sync would take that for somebody else's change.
 */
export function showInExplorer(saved: readonly Change[]): void {
  if (!KLOR.getClient().isLaptop()) return;
  const shared = ["Installed_Product__c", "Site__c", "Sub_Location__c"].map(packageName);
  const changes = saved.flatMap(({ Id, objectName, newValues }) => {
    if (!newValues || !shared.includes(objectName ?? "") || isLocalId(Id)) return [];
    // the explorer doesn't have the application's new records, and gets the reference once the org knows them
    const known = Object.entries(newValues).filter(([, value]) => !isLocalId(String(value)));
    return updateOf(objectName!, { ...Object.fromEntries(known), Id });
  });
  void changeThere(EXPLORER, changes);
}
