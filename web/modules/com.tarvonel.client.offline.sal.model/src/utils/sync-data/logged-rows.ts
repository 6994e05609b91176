/** Reads the logs' rows about records, so that new changes can be merged with them. */

import type { Outcome } from "#lib/utils";
import { type Sql, sql, sqlName } from "#lib/utils/sql";
import type { Row } from "../../tables.ts";
import { execQuery } from "../query.ts";

export type LoggedRow = Row<"ClientSuccSyncLog"> & Pick<Row<"ClientSyncLog">, "sent">;

/** Rows that were read along with other data, and the number of writes to the database up to then. */
export interface SeenRows {
  rows: LoggedRow[];
  writes: number;
  /** The number of writes that this page had sent up to then. */
  sent: number;
}

const COLUMNS = ["Id", "parent_id", "record_type", "operation", "modified_at", "old_values", "new_values"];
const SHARED = COLUMNS.map(sqlName);

/** Both logs as one table: what the next upload sends, and what is saved while a sync runs. */
export const BOTH_LOGS = sql`(SELECT ${SHARED}, sent, NULL AS object_name, NULL AS change_type FROM ClientSyncLog
  UNION ALL SELECT ${SHARED}, '', object_name, change_type FROM ClientSuccSyncLog)`;

/** Whether any change waits for an upload. */
export function isAnythingLogged(): Outcome<boolean> {
  return execQuery({ query: sql`SELECT Id FROM ${BOTH_LOGS} LIMIT 1` }).then((rows) => rows.length > 0);
}

/** Reads both logs' rows about records, and about the lines of headers. */
export function readLoggedRows(recordIds: string[], headerIds: string[] = []): Outcome<LoggedRow[]> {
  return execQuery<LoggedRow>({ query: rowsOf(recordIds, headerIds) });
}

/** The same as a column of another SELECT; `seenRows` reads it. */
export function jsonOfRows(recordIds: string[], headerIds: string[] = []): Sql {
  const members = [...COLUMNS, "sent", "object_name", "change_type"].map((name) => sql`${name}, ${sqlName(name)}`);
  return sql`(SELECT json_group_array(json_object(${members})) || '' FROM (${rowsOf(recordIds, headerIds)}))`;
}

export function seenRows(logged: unknown, writes: unknown, sent: number): SeenRows {
  return { rows: JSON.parse(String(logged)), writes: Number(writes), sent };
}

function rowsOf(recordIds: string[], headerIds: string[] = []): Sql {
  const ofHeaders = headerIds.length > 0 ? sql` OR parent_id IN (${headerIds})` : sql``;
  return sql`SELECT * FROM ${BOTH_LOGS} WHERE Id IN (${recordIds})${ofHeaders}`;
}
