import { KLOR, packageName } from "#lib/utils";
import type { DataAccess } from "../../nativeservice/laptop-requests.ts";
import { changeThere, rebaseOn, updateOf } from "../../nativeservice/other-application.ts";
import { getTableForId } from "../meta-data/object-maps.ts";
import { type Change, type FieldValues, isLocalId } from "./change.ts";

/** The container's name for the explorer that runs beside the application. */
export const EXPLORER = "Asterwell";

/**
 * A laptop's explorer has a database of its own. It is told what the technician saves here, as it tells the application:
 * otherwise its next sync would take that for somebody else's change.
 */
export function showInExplorer(saved: readonly Change[]): void {
  const records = saved.flatMap(({ Id, newValues }) => (newValues ? { ...newValues, Id } : []));
  changeCopies(records, updateOf);
}

/** Tells a laptop's explorer which of the technician's values the org has got, as it tells the application. */
export function rebaseInExplorer(taken: readonly FieldValues[]): void {
  changeCopies(taken, rebaseOn);
}

function changeCopies(
  records: readonly FieldValues[],
  changeOf: (objectName: string, values: FieldValues) => DataAccess,
): void {
  if (!KLOR.getClient().isLaptop()) return;
  const shared = ["Installed_Product__c", "Site__c", "Sub_Location__c"].map(packageName);
  const changes = records.flatMap((values) => {
    const Id = String(values["Id"] ?? "");
    const objectName = getTableForId(Id) ?? "";
    if (!shared.includes(objectName) || isLocalId(Id)) return [];
    // the explorer doesn't have the application's new records, and gets the reference once the org knows them
    const known = Object.entries(values).filter(([, value]) => !isLocalId(String(value)));
    return changeOf(objectName, Object.fromEntries(known));
  });
  void changeThere(EXPLORER, changes);
}
