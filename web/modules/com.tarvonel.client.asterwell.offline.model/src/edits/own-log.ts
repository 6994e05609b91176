/** The change log of a stand-alone explorer: which records its next sync has to send. */

import { joined, type Sql, sql } from "#lib/utils/sql";
import type { SqlRow } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import type { explorerTables, RowOf } from "#modules/com.tarvonel.client.offline.sal.model/src/tables";
import { baseOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/former-forms";
import { execQuery } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import {
  deleteFrom,
  insertInto,
  selectFrom,
  update,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { type FieldValues, isLocalId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import type { Edit } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/merge";
import { columnOf, type NodeType, objectOf, tableOf } from "../records.ts";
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
  return execQuery<LoggedRecord>({ query: joined(rows, " UNION ALL ") });
}

/**
 * For each changed field, the log keeps the value that the technician found there; the new value is in the record. Undefined if
 * the whole record counts as changed.
 */
export function baseIn({ Fields }: Pick<LoggedRecord, "Fields">): FieldValues | undefined {
  return Fields ? baseOf(JSON.parse(Fields)) : undefined;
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
  const nodeTypes = ["IB", "LOCATION", "SUBLOCATION"] as const;
  const isEmpty = (field: string) => sql`COALESCE(record.${columnOf(field)}, '') = ''`;
  const below = (nodeType: NodeType, field: string, condition = sql`1 = 1`) =>
    sql`SELECT record.Id FROM waiting JOIN ${tableOf(nodeType)} AS record ON record.${columnOf(field)} = waiting.Id
      WHERE ${condition}`;
  return sql`WITH RECURSIVE waiting(Id) AS (
      SELECT Id FROM ClientSyncLogTransient
      UNION ${below("IB", "Parent__c")}
      UNION ${below("IB", "Sub_Location__c", isEmpty("Parent__c"))}
      UNION ${below("IB", "Site__c", sql`${isEmpty("Parent__c")} AND ${isEmpty("Sub_Location__c")}`)}
      UNION ${below("SUBLOCATION", "Location__c")})
    UPDATE ClientSyncLog SET Pending = CASE WHEN Id IN waiting THEN 'true' ELSE '' END
    WHERE ObjectName IN (${nodeTypes.map(objectOf)})`;
}

/** Gives each change a different time, so that an upload can tell whether a record has changed since it was sent. */
function timeOfChange(): string {
  latest = Math.max(latest + 1, Date.now());
  return new Date(latest).toISOString();
}
