/**
 * Every saved record has to get into the change log, though the record and the log are written one after the other, by
 * different callers. So each write also stores a note in the same transaction, which is deleted once the change is in
 * the log. If anything comes in between, the note stays, and interrupted-writes.ts logs the change later.
 */

import { packageName } from "#lib/utils";
import { joined, type Sql, sql, sqlName } from "#lib/utils/sql";
import type { SqlValue } from "#lib/utils/sql-literal";
import { writesSent } from "../../../nativeservice.ts";
import type { Row } from "../../../tables.ts";
import { groupsOf } from "../../groups.ts";
import { getNameField } from "../../meta-data/object-maps.ts";
import { execQuery, runAsOne } from "../../query.ts";
import { deleteFrom, insertInto } from "../../statements.ts";
import { type Change, type FieldValues, isLocalId } from "../../sync-data/change.ts";
import { beforeAll, COUNTED } from "../../sync-data/counted-fields.ts";
import { jsonOfRows, seenRows } from "../../sync-data/logged-rows.ts";
import { allIdsOf } from "../../sync-data/open-records.ts";
import type { StoredRow } from "./compare-rows.ts";

export type Intent = Row<"ClientWriteIntent">;

/** A write that is ready to run. */
export interface PlannedWrite extends Pick<Change, "Id" | "parentId"> {
  objectName: string;
  operation: Intent["operation"];
  /** The columns that are written; none for a deletion. */
  values?: Record<string, SqlValue>;
  /** Whether the record has been on the device before. */
  isBack?: boolean;
  /**
   * For a record that is inserted again: the earlier values of the changed columns. The server knows the record, so this
   * is noted as an update.
   */
  known?: FieldValues;
  /** SQL in place of the value, for columns that must also keep what others have written there meanwhile. */
  joined?: Record<string, Sql>;
  /** Columns that were only counted up or down, and not typed. */
  counted?: string[];
  /** Statements that run before an insert or update, since they need the record as it was. */
  first?: Sql[];
  /** For a deletion: the date of the version that the technician has seen, if it may not be the stored one. */
  seen?: string;
}

/** A write that can run alone or together with others. */
export interface Plan {
  write: PlannedWrite;
  /** Returns what the write has changed. */
  finish(stored: Stored): Written;
  /** Forgets what was remembered about the write, if it didn't happen. */
  takeBack?(): void;
}

export interface Stored extends Pick<Change, "intents" | "logged"> {
  intents: number[];
  /** The updated columns as they were before this write, and before all earlier ones that no log knows yet. */
  before: StoredRow;
  /** The updated columns as this write has found them. */
  found: StoredRow;
  after: StoredRow;
}

export interface Written {
  isInsert: boolean;
  /** For the change log; null if the record had these values already. */
  change: Change | null;
}

interface NotedRow {
  klor_intent: number;
  klor_id: string;
  klor_before: string;
  /** The values before earlier saves that were broken off, as a JSON list. */
  klor_earlier: string;
  klor_after: string | null;
  klor_logged: string | null;
  klor_writes: number;
}

/**
 * Runs all writes or none, in one transaction with their notes and with `also`. The same transaction reads the updated
 * columns before and after, and what the logs hold of these records. Returns the results in the order of the plans, with
 * `undefined` for an update whose record is missing.
 */
export async function runPlans(plans: readonly Plan[], also: readonly Sql[] = []): Promise<(Written | undefined)[]> {
  const writes = plans.map(({ write }) => write);
  const statements = [...notesOf(writes), ...writes.flatMap(statementsFor), ...also, outcomeOf(writes)];
  const writing = runAsOne<NotedRow>(statements).fail(() => {
    for (const plan of plans) plan.takeBack?.();
  });
  const sent = writesSent();
  const rows = await writing;
  const noted = groupsOf(rows, ({ klor_id }) => klor_id); // a line that is in two sections may be written twice
  const last = rows.find(({ klor_logged }) => klor_logged);
  const logged = last && seenRows(last.klor_logged, last.klor_writes, sent);
  return plans.map(({ write, finish, takeBack }) => {
    const notes = noted.get(write.Id) ?? [];
    const stored = notes[0]?.klor_after;
    if (notes.length === 0 || (write.operation === "update" && !stored)) return void takeBack?.();
    const before = beforeAll(notes.map(beforeUnlogged));
    const found = beforeAll(notes.map(({ klor_before }) => rowOf(klor_before || "{}")));
    const row = rowOf(stored || "{}");
    const after = Object.fromEntries(Object.keys(before).map((column) => [column, row[column]!]));
    return finish({ intents: notes.map((note) => Number(note.klor_intent)), logged, before, found, after });
  });
}

/**
 * The values before this write. If earlier saves were broken off, no log knows their changes yet, so the change begins
 * before them.
 */
function beforeUnlogged({ klor_before, klor_earlier }: NotedRow): StoredRow {
  const before = rowOf(klor_before || "{}");
  const earlier: string[] = JSON.parse(klor_earlier);
  return Object.fromEntries(
    Object.entries(beforeAll([...earlier.map(rowOf), before])).filter(([column]) => column in before),
  );
}

/** The statements that note the values before the updates: one for all updates of the same columns. */
function notesOf(writes: readonly PlannedWrite[]): Sql[] {
  const updates = writes.filter(({ operation }) => operation === "update");
  const groups = groupsOf(updates, ({ Id, objectName, parentId, values = {}, counted }) => {
    const isRenamed = allIdsOf(Id).length > 1;
    return [isRenamed ? Id : "", objectName, parentId, ...Object.keys(values), counted].join();
  });
  return [...groups.values()].map((group) => {
    const { Id, objectName, operation, parentId, values = {}, counted } = group[0]!;
    const before = jsonOf(["Id", ...Object.keys(values)], counted?.length ? { [COUNTED]: counted.join(" ") } : {});
    const ids = group.flatMap((write) => allIdsOf(write.Id));
    // there may be two rows for the record, until the sync has replaced its old id everywhere
    const [id, limit] = ids.length > group.length ? [sql`${Id}`, sql`LIMIT 1`] : [sql`Id`, sql``];
    return sql`INSERT INTO ClientWriteIntent (Id, object_name, operation, parent_id, before)
      SELECT ${id}, ${[objectName, operation, parentId ?? ""]}, ${before}
      FROM ${sqlName(objectName)} WHERE Id IN (${ids}) ${limit}`;
  });
}

function statementsFor(write: PlannedWrite): Sql[] {
  const { Id, parentId, objectName, operation, values = {}, known, joined = {}, first = [], seen } = write;
  const noted = known ? { operation: "update" as const, before: JSON.stringify(known) } : { operation, before: "" };
  const note = { Id, object_name: objectName, parent_id: parentId ?? "", ...noted };
  const ids = { Id: allIdsOf(Id) };
  if (operation === "insert")
    return [...first, insertInto<string>(objectName, values), insertInto("ClientWriteIntent", note)];
  if (operation === "update") {
    const assignments = Object.entries({ ...values, Id }).map(
      ([column, value]) => sql`${sqlName(column)} = ${joined[column] ?? value}`,
    );
    const written = sql`UPDATE OR REPLACE ${sqlName(objectName)} SET ${assignments} WHERE Id IN (${ids.Id})`;
    return [...first, written];
  }
  const references = deleteFrom("SyncDependentLog", { parent_record_id: Id });
  return [noteOfDeleted(note, ids.Id, seen), deleteFrom<string>(objectName, ids), references];
}

/**
 * The note of a deletion. It holds the date of the version that the technician has seen and the record's name, since the
 * server may refuse, and the order, which has to wait for the deletion. If the table lacks one of these columns, its
 * name refers to the empty column of the outer SELECT.
 */
function noteOfDeleted(
  { Id, object_name, operation, parent_id }: Omit<Intent, "local_id">,
  ids: string[],
  seen?: string,
): Sql {
  const columns = ["LastModifiedDate", getNameField(object_name), packageName("Service_Order__c")];
  const from = sql`FROM ${sqlName(object_name)} WHERE Id IN (${ids}) LIMIT 1`;
  const values = columns.map((column) => {
    const value = column === "LastModifiedDate" && seen ? sql`${seen}` : sql`(SELECT ${sqlName(column)} ${from})`;
    return sql`${column}, ${value}`;
  });
  return sql`INSERT INTO ClientWriteIntent (Id, object_name, operation, parent_id, before)
    SELECT ${[Id, object_name, operation, parent_id ?? ""]}, json_object(${values})
    FROM (SELECT ${columns.map((column) => sql`NULL AS ${sqlName(column)}`)})`;
}

/** Selects a `NotedRow` for each write. The row of the latest note also contains what the logs hold. */
function outcomeOf(writes: readonly PlannedWrite[]): Sql {
  const columns = new Map<string, Set<string>>();
  for (const { objectName, operation, values = {} } of writes) {
    if (operation !== "update") continue;
    columns.set(objectName, new Set([...(columns.get(objectName) ?? ["Id"]), ...Object.keys(values)]));
  }
  const looks = [...columns].map(
    ([table, names]) =>
      sql`WHEN ${table} THEN (SELECT ${jsonOf([...names])} || '' FROM ${sqlName(table)} AS MAIN WHERE MAIN.Id = intent.Id)`,
  );
  // the logs can't know records that are only now being created
  const known = writes.filter(({ Id, operation, isBack }) => operation !== "insert" || isBack || !isLocalId(Id));
  const deleted = writes.filter(({ operation }) => operation === "delete");
  const [ids, headerIds] = [known, deleted].map((list) => list.flatMap(({ Id }) => allIdsOf(Id)));
  const latest = sql`(SELECT max(local_id) FROM ClientWriteIntent)`;
  const own = sql`${latest} - ${writes.length}`;
  return sql`SELECT intent.local_id AS klor_intent, intent.Id AS klor_id, intent.before AS klor_before,
      (SELECT json_group_array(before) FROM (SELECT before FROM ClientWriteIntent AS earlier
        WHERE earlier.Id = intent.Id AND before <> '' AND local_id <= ${own} ORDER BY local_id)) AS klor_earlier,
      ${looks.length > 0 ? sql`CASE intent.object_name ${joined(looks, " ")} END` : sql`NULL`} AS klor_after,
      CASE WHEN intent.local_id = ${latest} THEN ${known.length > 0 ? jsonOfRows(ids!, headerIds) : sql`'[]'`} END AS klor_logged,
      total_changes() AS klor_writes
    FROM ClientWriteIntent AS intent WHERE intent.local_id > ${own}`;
}

export function forgetIntents(intents: number[]): void {
  execQuery({ query: deleteFrom("ClientWriteIntent", { local_id: intents }) });
}

/**
 * The SQL that writes columns as JSON. It makes several objects, since the database gives no function more than a
 * hundred arguments.
 */
function jsonOf(columns: readonly string[], more: Record<string, string> = {}): Sql {
  const objects = [sql`json(${JSON.stringify(more)})`];
  for (let start = 0; start < columns.length; start += 50) {
    const members = columns.slice(start, start + 50).map((column) => sql`${column}, ${sqlName(column)}`);
    objects.push(sql`json_object(${members})`);
  }
  return sql`json_array(${objects})`;
}

/** Reads the columns that `jsonOf` has written. */
export function rowOf(objects: string): StoredRow {
  return Object.assign({}, ...[JSON.parse(objects)].flat(2));
}
