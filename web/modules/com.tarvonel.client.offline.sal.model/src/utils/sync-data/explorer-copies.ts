import { KLOR, packageName, withFallback } from "#lib/utils";
import { sql } from "#lib/utils/sql";
import type { DataAccess } from "../../nativeservice/laptop-requests.ts";
import { changeThere, readThere, rebaseOn, updateOf } from "../../nativeservice/other-application.ts";
import { groupsOf } from "../groups.ts";
import { getTableForId } from "../meta-data/object-maps.ts";
import { execQuery } from "../query.ts";
import { type Change, type FieldValues, isLocalId, parseSyncRecord } from "./change.ts";
import { editIn } from "./edits.ts";
import { BOTH_LOGS, type LoggedRow } from "./logged-rows.ts";
import type { Edit } from "./merge.ts";

/** The container's name for the explorer that runs beside the application. */
export const EXPLORER = "Asterwell";

/**
 * A laptop's explorer has a database of its own. It is told what the technician saves here, as it tells the application:
 * otherwise its next sync would take that for somebody else's change.
 */
export function showInExplorer(saved: readonly Change[]): void {
  tellExplorer(saved, (objectName, Id, { mine }) => updateOf(objectName, { ...mine, Id }));
}

/**
 * The technician gives up changes that wait for upload, all of them or those of some records. A laptop's explorer gets the
 * org's values back, except where something else has been typed there. If the changes stay after all, its next sync shows them
 * again.
 */
export async function takeBackInExplorer(recordIds?: readonly string[]): Promise<void> {
  if (!KLOR.getClient().isLaptop()) return;
  const isMeant = recordIds ? sql`Id IN (${recordIds})` : sql`1`;
  const query = sql`SELECT * FROM ${BOTH_LOGS} WHERE operation = 'update' AND ${isMeant}`;
  const rows = await withFallback(execQuery<LoggedRow>({ query }), () => []); // a reset has to work even with a damaged log
  tellExplorer(rows.map(parseSyncRecord), (objectName, Id, { base, mine }) => {
    const fields = Object.entries(mine).filter(([name]) => name !== "Id" && name in base);
    return fields.map(([name, value]) => {
      const request = updateOf(objectName, { Id, [name]: base[name] });
      return { ...request, criteria: [...request.criteria!, { name, operator: "=", value: value ?? "" }] };
    });
  });
}

/** Tells a laptop's explorer which of the technician's changes the org has got, as it tells the application. */
export function rebaseInExplorer(taken: readonly Change[]): void {
  tellExplorer(taken, rebaseOn);
}

/**
 * The values that the org may have without anybody else's doing, as far as a laptop's explorer knows: those from which its
 * waiting changes start, and those that it has sent. By the ids of the records.
 */
export async function readKnownToExplorer(recordIds: readonly string[]): Promise<Map<string, FieldValues[]>> {
  const ids = recordIds.filter(isShared);
  if (ids.length === 0) return new Map();
  const query = String(sql`SELECT Id, Fields AS known FROM ClientSyncLog WHERE Id IN (${ids}) AND Fields LIKE '{_%}'
    UNION ALL SELECT Id, Fields FROM ClientSyncLogTransient WHERE Id IN (${ids}) AND Fields LIKE '{_%}'
    UNION ALL SELECT substr(Key, 12, 18), Value FROM ClientCache WHERE Key LIKE 'SentValues.%'`);
  const rows = await readThere(EXPLORER, { query }).catch(() => []);
  const versions = groupsOf(rows, ({ Id }) => Id!);
  return new Map([...versions].map(([id, own]) => [id, own.map(({ known }) => KLOR.toObject<FieldValues>(known!))]));
}

/** The objects of the records that a laptop's explorer has changed and not sent yet. Empty if it can't be asked. */
export async function readUnsentInExplorer(): Promise<string[]> {
  if (!KLOR.getClient().isLaptop()) return [];
  const query = "SELECT ObjectName FROM ClientSyncLog UNION ALL SELECT ObjectName FROM ClientSyncLogTransient";
  const rows = await readThere(EXPLORER, { query }).catch(() => []);
  return rows.map(({ ObjectName }) => ObjectName!);
}

function tellExplorer(
  changes: readonly Change[],
  request: (objectName: string, recordId: string, edit: Edit) => DataAccess | DataAccess[],
): void {
  const shared = changes.filter(({ Id, newValues }) => newValues && isShared(Id));
  const requests = shared.flatMap(({ Id, ...change }) => {
    const { base, mine } = editIn(change);
    // the explorer doesn't have the application's new records, and gets the reference once the org knows them
    const known = Object.entries(mine).filter(([, value]) => !isLocalId(String(value)));
    return request(getTableForId(Id)!, Id, { base, mine: Object.fromEntries(known) });
  });
  void changeThere(EXPLORER, requests);
}

/** Whether a laptop's explorer may have the record in its own database, too. */
export function isShared(recordId: string): boolean {
  const shared = ["Installed_Product__c", "Site__c", "Sub_Location__c"].map(packageName);
  return KLOR.getClient().isLaptop() && shared.includes(getTableForId(recordId) ?? "") && !isLocalId(recordId);
}
