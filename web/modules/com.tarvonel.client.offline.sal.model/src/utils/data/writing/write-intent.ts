/**
 * A record and its change log are written one after the other, by different callers. So each write leaves a note beside
 * the record, in the same transaction, and the note goes when the change stands in the log. Whatever comes in between, the
 * note stays, and the change is written down later: see interrupted-writes.ts.
 */

import { packageName } from "#lib/utils";
import { type Sql, type SqlValue, sqlLiteral } from "#lib/utils/sql-literal";
import { writesSent } from "../../../nativeservice.ts";
import type { Row } from "../../../tables.ts";
import { groupsOf } from "../../groups.ts";
import { getNameField } from "../../meta-data/object-maps.ts";
import { execQuery, runAsOne } from "../../query.ts";
import { deleteFrom, insertInto, sqlName } from "../../statements.ts";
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
  /** The columns that are written; none when the record goes. */
  values?: Record<string, SqlValue>;
  /** Whether the record was here before. */
  isBack?: boolean;
  /** What the changed columns held in a record that is inserted once more: the server knows it, so its note is an update's. */
  known?: FieldValues;
  /** By column how it takes in what others may have put there. */
  joined?: Record<string, string>;
  /** Columns in which nobody has typed. */
  counted?: string[];
  /** Statements that need the record as it was before an update. */
  first?: string[];
}

/** A write that can go alone or with others. */
export interface Plan {
  write: PlannedWrite;
  /** Tells what has come of it. */
  finish(stored: Stored): Written;
  /** Undoes what is remembered of a write that didn't happen. */
  takeBack?(): void;
}

export interface Stored extends Pick<Change, "intents" | "logged"> {
  intents: number[];
  /** The columns of an update, before it and before all that no log knows yet. */
  before: StoredRow;
  /** As it has found them. */
  found: StoredRow;
  after: StoredRow;
}

export interface Written {
  isInsert: boolean;
  /** For the change log; none when the record was like this already. */
  change: Change | null;
}

interface NotedRow {
  klor_intent: number;
  klor_id: string;
  klor_before: string;
  /** What broken-off saves have found before. */
  klor_earlier: string;
  klor_after: string | null;
  klor_logged: string | null;
  klor_writes: number;
}

/**
 * Runs all of them or none, in one transaction with the notes, the two looks at what is updated, and what the logs hold of it all.
 * `also` are statements that hold or fail with them. Answers in the same order; nothing for an update whose record isn't there.
 */
export async function runPlans(plans: readonly Plan[], also: readonly string[] = []): Promise<(Written | undefined)[]> {
  const writes = plans.map(({ write }) => write);
  const statements = [...notesOf(writes), ...writes.flatMap(statementsFor), ...also, outcomeOf(writes)];
  const writing = runAsOne<NotedRow>(statements).fail(() => {
    for (const plan of plans) plan.takeBack?.();
  });
  const sent = writesSent();
  const rows = await writing;
  const noted = groupsOf(rows, ({ klor_id }) => klor_id); // a line that stands in two sections may be written twice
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

/** A save that was broken off has stored values that no log knows yet: the change begins before these. */
function beforeUnlogged({ klor_before, klor_earlier }: NotedRow): StoredRow {
  const before = rowOf(klor_before || "{}");
  const earlier: string[] = JSON.parse(klor_earlier);
  return Object.fromEntries(
    Object.entries(beforeAll([...earlier.map(rowOf), before])).filter(([column]) => column in before),
  );
}

/** Notes what the updates find, with one statement for all that write the same columns. */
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
    // two rows may stand for the record, until the sync has replaced its old id everywhere
    const [id, limit] = ids.length > group.length ? [sqlLiteral(Id), "LIMIT 1"] : ["Id", ""];
    return `INSERT INTO ClientWriteIntent (Id, object_name, operation, parent_id, before)
      SELECT ${id}, ${sqlLiteral([objectName, operation, parentId ?? ""])}, ${before}
      FROM ${sqlName(objectName)} WHERE Id IN (${sqlLiteral(ids)}) ${limit}`;
  });
}

function statementsFor(write: PlannedWrite): Sql[] {
  const { Id, parentId, objectName, operation, values = {}, known, joined = {}, first = [] } = write;
  const noted = known ? { operation: "update" as const, before: JSON.stringify(known) } : { operation, before: "" };
  const note = { Id, object_name: objectName, parent_id: parentId ?? "", ...noted };
  const ids = { Id: allIdsOf(Id) };
  if (operation === "insert") return [insertInto<string>(objectName, values), insertInto("ClientWriteIntent", note)];
  if (operation === "update") {
    const assignments = Object.entries({ ...values, Id }).map(
      ([column, value]) => `${sqlName(column)} = ${joined[column] ?? sqlLiteral(value)}`,
    );
    const written = `UPDATE OR REPLACE ${sqlName(objectName)} SET ${assignments} WHERE Id IN (${sqlLiteral(ids.Id)})`;
    return [...first, written];
  }
  const references = deleteFrom("SyncDependentLog", { parent_record_id: Id });
  return [noteOfDeleted(note, ids.Id), deleteFrom<string>(objectName, ids), references];
}

/**
 * With the date of the version that the technician has seen, and its name: the server may refuse. And with its order, which has to
 * wait for it. Where the table has no such column, the name means the empty one outside.
 */
function noteOfDeleted({ Id, object_name, operation, parent_id }: Omit<Intent, "local_id">, ids: string[]): Sql {
  const columns = ["LastModifiedDate", getNameField(object_name), packageName("Service_Order__c")];
  const from = `FROM ${sqlName(object_name)} WHERE Id IN (${sqlLiteral(ids)}) LIMIT 1`;
  const values = columns.map((column) => `${sqlLiteral(column)}, (SELECT ${sqlName(column)} ${from})`);
  return `INSERT INTO ClientWriteIntent (Id, object_name, operation, parent_id, before)
    SELECT ${sqlLiteral([Id, object_name, operation, parent_id ?? ""])}, json_object(${values})
    FROM (SELECT ${columns.map((column) => `NULL AS ${sqlName(column)}`)})`;
}

/** Selects a `NotedRow` for each write. The latest note brings along what the logs hold. */
function outcomeOf(writes: readonly PlannedWrite[]): Sql {
  const columns = new Map<string, Set<string>>();
  for (const { objectName, operation, values = {} } of writes) {
    if (operation !== "update") continue;
    columns.set(objectName, new Set([...(columns.get(objectName) ?? ["Id"]), ...Object.keys(values)]));
  }
  const looks = [...columns].map(
    ([table, names]) =>
      `WHEN ${sqlLiteral(table)} THEN (SELECT ${jsonOf([...names])} || '' FROM ${sqlName(table)} AS MAIN WHERE MAIN.Id = intent.Id)`,
  );
  // the logs can't hold anything of records that are being made here
  const known = writes.filter(({ Id, operation, isBack }) => operation !== "insert" || isBack || !isLocalId(Id));
  const deleted = writes.filter(({ operation }) => operation === "delete");
  const [ids, headerIds] = [known, deleted].map((list) => list.flatMap(({ Id }) => allIdsOf(Id)));
  const latest = "(SELECT max(local_id) FROM ClientWriteIntent)";
  const own = `${latest} - ${writes.length}`;
  return `SELECT intent.local_id AS klor_intent, intent.Id AS klor_id, intent.before AS klor_before,
      (SELECT json_group_array(before) FROM (SELECT before FROM ClientWriteIntent AS earlier
        WHERE earlier.Id = intent.Id AND before <> '' AND local_id <= ${own} ORDER BY local_id)) AS klor_earlier,
      ${looks.length > 0 ? `CASE intent.object_name ${looks.join(" ")} END` : "NULL"} AS klor_after,
      CASE WHEN intent.local_id = ${latest} THEN ${known.length > 0 ? jsonOfRows(ids!, headerIds) : "'[]'"} END AS klor_logged,
      total_changes() AS klor_writes
    FROM ClientWriteIntent AS intent WHERE intent.local_id > ${own}`;
}

export function forgetIntents(intents: number[]): void {
  execQuery({ query: deleteFrom("ClientWriteIntent", { local_id: intents }) });
}

/** Writes columns as JSON: in several objects, since the database gives no function more than a hundred arguments. */
function jsonOf(columns: readonly string[], more: Record<string, string> = {}): string {
  const objects = [`json(${sqlLiteral(JSON.stringify(more))})`];
  for (let start = 0; start < columns.length; start += 50) {
    const members = columns.slice(start, start + 50).map((column) => `${sqlLiteral(column)}, ${sqlName(column)}`);
    objects.push(`json_object(${members})`);
  }
  return `json_array(${objects})`;
}

/** Reads them again. */
export function rowOf(objects: string): StoredRow {
  return Object.assign({}, ...[JSON.parse(objects)].flat(2));
}
