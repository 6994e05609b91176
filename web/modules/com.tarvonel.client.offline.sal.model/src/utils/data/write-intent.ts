/**
 * A record and its change log are written one after the other, by different callers. So each write leaves a note beside
 * the record, in the same transaction, and the note goes when the change stands in the log. Whatever comes in between, the
 * note stays, and the change is written down later.
 */

import { AbstractExtension } from "#lib/api";
import type { Outcome } from "#lib/utils";
import { withFallback } from "#lib/utils";
import { type SqlValue, sqlLiteral } from "#lib/utils/sql-literal";
import type { Row } from "../../tables.ts";
import { answer } from "../answer.ts";
import { shareDescribe } from "../meta-data/describes.ts";
import { reportUnreadable } from "../meta-data/object-maps.ts";
import { execQuery, logger, runAsOne } from "../query.ts";
import { deleteFrom, insertInto, selectFrom, sqlName, update } from "../statements.ts";
import type { Change } from "../sync-data/change.ts";
import { writeSyncRecords } from "../sync-data/change-log.ts";
import { columnsOfRows, seenRows } from "../sync-data/logged-rows.ts";
import { allIdsOf, currentIdOf } from "../sync-data/open-records.ts";
import { compareRows, type StoredRow } from "./compare-rows.ts";

type Intent = Row<"ClientWriteIntent">;

type Planned = Pick<Change, "Id" | "parentId"> & { objectName: string };

/** Runs the statement that inserts or deletes a record, and leaves the note. Either both hold or none. */
export async function runWithIntent(
  statement: string,
  { Id, parentId, objectName: object_name, operation }: Planned & Pick<Intent, "operation">,
): Promise<number[]> {
  const note = { Id, object_name, operation, parent_id: parentId ?? "", before: "" };
  const number = "SELECT last_insert_rowid() AS intent";
  const [written] = await runAsOne<{ intent: number }>([statement, insertInto("ClientWriteIntent", note), number]);
  return [written!.intent];
}

export interface Updated extends Pick<Change, "intents" | "logged"> {
  intents: number[];
  /** The written columns. */
  before: StoredRow;
  after: StoredRow;
}

/** Updates a record in one go with the note, the two looks at it and what the logs hold of it. Answers nothing when there is no such record. */
export async function updateWithIntent(
  { Id, parentId, objectName }: Planned,
  values: Record<string, SqlValue>,
): Promise<Updated | undefined> {
  const written = { ...values, Id };
  const columns = Object.keys(written);
  const [table, ids] = [sqlName(objectName), sqlLiteral(allIdsOf(Id))];
  const note = sqlLiteral([Id, objectName, "update", parentId ?? ""]);
  // two rows may stand for the record, until the sync has replaced its old id everywhere
  const statement = update<string>(objectName, written, { Id: allIdsOf(Id) });
  const [found] = await runAsOne<StoredRow>([
    `INSERT INTO ClientWriteIntent (Id, object_name, operation, parent_id, before)
      SELECT ${note}, ${jsonOf(columns)} FROM ${table} WHERE Id IN (${ids}) LIMIT 1`,
    statement.replace("UPDATE", "UPDATE OR REPLACE"),
    `SELECT intent.local_id AS klor_intent, intent.before AS klor_before, ${columnsOfRows(allIdsOf(Id))},
        ${columns.map((column) => `MAIN.${sqlName(column)}`)}
      FROM ${table} AS MAIN, ClientWriteIntent AS intent
      WHERE MAIN.Id = ${sqlLiteral(Id)} AND intent.local_id = last_insert_rowid()`,
  ]);
  if (!found) return undefined;
  const { klor_intent, klor_before, klor_logged, klor_writes, ...after } = found;
  const logged = seenRows(klor_logged, klor_writes);
  return { intents: [Number(klor_intent)], logged, before: rowOf(String(klor_before)), after };
}

export function forgetIntents(intents: number[]): void {
  execQuery({ query: deleteFrom("ClientWriteIntent", { local_id: intents }) });
}

/** Writes down the changes of saves that were broken off. Goes on in any case: what fails now is done the next time. */
export function logInterruptedWrites(): Outcome<void> {
  return withFallback(answer(logNotes()), (reason) =>
    logger().error(`Changes of interrupted saves are not in the change log yet: ${reason}`),
  );
}

/** Sees to it when the framework loads: the page may have been closed in the middle of a save. */
export class InterruptedWritesExtension extends AbstractExtension {
  override perform(): Outcome<void> {
    return logInterruptedWrites();
  }
}

async function logNotes(): Promise<void> {
  const read = execQuery<Intent>({ query: "SELECT * FROM ClientWriteIntent ORDER BY local_id" });
  const notes = await withFallback(read, (reason) => {
    reportUnreadable("ClientWriteIntent", reason);
    return [];
  });
  const byRecord = new Map<string, Intent[]>();
  for (const note of notes) {
    const id = currentIdOf(note.Id);
    byRecord.set(id, [...(byRecord.get(id) ?? []), note]);
  }

  const changes: Record<Intent["operation"], Change[]> = { insert: [], update: [], delete: [] };
  const settled: number[] = [];
  for (const [Id, ofRecord] of byRecord) {
    const intents = ofRecord.map(({ local_id }) => local_id);
    const { object_name: objectName, parent_id } = ofRecord[0]!;
    const found = await findChange(Id, ofRecord);
    if (!found) settled.push(...intents);
    else changes[found.operation].push({ Id, parentId: parent_id, objectName, intents, ...found.values });
  }
  if (settled.length > 0) forgetIntents(settled);
  const { insert: insertRecords, update: updateRecords, delete: deleteRecords } = changes;
  await writeSyncRecords({ insertRecords, updateRecords, deleteRecords });
}

/** What all writes together have made of the record. */
async function findChange(
  recordId: string,
  notes: Intent[],
): Promise<{ operation: Intent["operation"]; values?: Pick<Change, "oldValues" | "newValues"> } | undefined> {
  if (notes.at(-1)!.operation === "delete") return { operation: "delete" };
  const query = selectFrom(notes[0]!.object_name, { Id: allIdsOf(recordId) });
  const [row] = await execQuery<StoredRow>({ query });
  if (!row) return undefined;
  if (notes.some(({ operation }) => operation === "insert")) return { operation: "insert" };
  const before = Object.assign({}, ...notes.map((note) => rowOf(note.before)).reverse());
  const { fields } = await shareDescribe(notes[0]!.object_name);
  const written = Object.keys(before).map((column) => [column, row[column] ?? null]);
  const { isUpdated, ...values } = compareRows(before, Object.fromEntries(written), fields);
  return isUpdated ? { operation: "update", values } : undefined;
}

/** Writes columns as JSON: in several objects, since the database gives no function more than a hundred arguments. */
function jsonOf(columns: readonly string[]): string {
  const objects: string[] = [];
  for (let start = 0; start < columns.length; start += 50) {
    const members = columns.slice(start, start + 50).map((column) => `${sqlLiteral(column)}, ${sqlName(column)}`);
    objects.push(`json_object(${members})`);
  }
  return `json_array(${objects})`;
}

function rowOf(objects: string): StoredRow {
  return Object.assign({}, ...[JSON.parse(objects)].flat());
}
