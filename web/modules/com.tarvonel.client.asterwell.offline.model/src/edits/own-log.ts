/** The change log of a stand-alone explorer: which records its next sync has to send. */

import { packageName } from "#lib/utils";
import type { Sql } from "#lib/utils/sql-literal";
import type { SqlRow } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import type { explorerTables, RowOf } from "#modules/com.tarvonel.client.offline.sal.model/src/tables";
import { execQuery } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import {
  deleteFrom,
  insertInto,
  selectFrom,
  update,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { type FieldValues, isLocalId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import type { Edit } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/merge";
import { readCached } from "./own-cache.ts";

export type LoggedRecord = RowOf<(typeof explorerTables)["ClientSyncLog"]["columns"]>;
export type LogTable = "ClientSyncLog" | "ClientSyncLogTransient";

/** The text of a conflict with somebody else's change to the same record. */
export const MODIFIED_ONLINE = "Conflict: Record modified online";

let latest = 0;

export function addingEntry(table: LogTable, Id: string, ObjectName: string, more: Partial<LoggedRecord> = {}): Sql {
  const Operation = isLocalId(Id) ? "insert" : "update";
  return insertInto<string>(table, {
    Id,
    ObjectName,
    Operation,
    LastModifiedDate: timeOfChange(),
    Pending: "",
    ...more,
  });
}

/** The existing entries of these records. */
export function readEntries(recordIds: readonly string[]): PromiseLike<LoggedRecord[]> {
  const rows = ["ClientSyncLog", "ClientSyncLogTransient"].map((table) => selectFrom<string>(table, { Id: recordIds }));
  return execQuery<LoggedRecord>({ query: rows.join(" UNION ALL ") });
}

/**
 * For each changed field, the log keeps the value that the technician found there; the new value is in the record. Undefined if
 * the whole record counts as changed.
 */
export function baseIn({ Fields }: Pick<LoggedRecord, "Fields">): FieldValues | undefined {
  if (!Fields) return undefined;
  const base: FieldValues | string[] = JSON.parse(Fields);
  // earlier versions stored only the names of the fields
  return Array.isArray(base) ? Object.fromEntries(base.map((name) => [name, null])) : base;
}

export function logged(base?: FieldValues): { Fields: string } {
  return { Fields: base ? JSON.stringify(base) : "" };
}

export function editsIn(base: FieldValues, record: SqlRow): Edit {
  return { base, mine: Object.fromEntries(Object.keys(base).map((name) => [name, record[name]])) };
}

export function removingEntries(recordIds: readonly string[]): Sql[] {
  return ["ClientSyncLog", "ClientSyncLogTransient"].map((table) => deleteFrom<string>(table, { Id: recordIds }));
}

/** New records that the org may have received already. */
export async function readIdsOnTheirWay(): Promise<string[]> {
  const attempt = await readCached("UnansweredInserts");
  const { records = [] } = attempt ? (JSON.parse(attempt) as { records: { localId: string }[] }) : {};
  return records.map(({ localId }) => localId);
}

/**
 * Withdraws a decision to give up the technician's changes, since they have edited the record again. They will be asked again.
 */
export function openingDecision(recordIds: readonly string[]): Sql {
  return update<string>(
    "ClientSyncConflict",
    { Action: "" },
    { Id: recordIds, Action: ["SERVER_OVERRIDE", "CLIENT_DELETE"] },
  );
}

/** Marks the entries of all records below an incomplete one, since they have to wait for it, and unmarks all others. */
export function markingPending(): Sql {
  const [machines, places, parts] = ["Installed_Product__c", "Site__c", "Sub_Location__c"].map(packageName);
  const [parent, site, part, location] = ["Parent__c", "Site__c", "Sub_Location__c", "Location__c"].map(packageName);
  const isEmpty = (column?: string) => `COALESCE(record.${column}, '') = ''`;
  const below = (table: string | undefined, column: string | undefined, condition = "1 = 1") =>
    `SELECT record.Id FROM waiting JOIN ${table} AS record ON record.${column} = waiting.Id WHERE ${condition}`;
  return `WITH RECURSIVE waiting(Id) AS (
      SELECT Id FROM ClientSyncLogTransient
      UNION ${below(machines, parent)}
      UNION ${below(machines, part, isEmpty(parent))}
      UNION ${below(machines, site, `${isEmpty(parent)} AND ${isEmpty(part)}`)}
      UNION ${below(parts, location)})
    UPDATE ClientSyncLog SET Pending = CASE WHEN Id IN waiting THEN 'true' ELSE '' END
    WHERE ObjectName IN ('${machines}', '${places}', '${parts}')`;
}

/** Gives each change a different time, so that an upload can tell whether a record has changed since it was sent. */
function timeOfChange(): string {
  latest = Math.max(latest + 1, Date.now());
  return new Date(latest).toISOString();
}
