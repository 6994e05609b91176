/**
 * A record and its change log are written one after the other, by different callers. So each write leaves a note beside
 * the record, in the same transaction, and the note goes when the change stands in the log. Whatever comes in between, the
 * note stays, and the change is written down later.
 */

import { AbstractExtension } from "#lib/api";
import type { Outcome } from "#lib/utils";
import { withFallback } from "#lib/utils";
import type { Row } from "../../tables.ts";
import { answer } from "../answer.ts";
import { execQuery, logger, runAsOne } from "../query.ts";
import { deleteFrom, insertInto, selectFrom } from "../statements.ts";
import type { Change } from "../sync-data/change.ts";
import { writeSyncRecords } from "../sync-data/change-log.ts";
import { allIdsOf, currentIdOf } from "../sync-data/open-records.ts";
import { compareRows, type StoredRow } from "./compare-rows.ts";

type Intent = Row<"ClientWriteIntent">;

/** What a statement will do to a record. */
export type PlannedWrite = Pick<Intent, "Id" | "object_name" | "operation"> & {
  parentId?: string | null;
  before?: StoredRow;
};

interface Result {
  /** The number of the note; none when the row was gone. */
  intents: number[];
  /** The row after an update. */
  row: StoredRow;
}

/** Runs the statement that writes the record, and leaves the note. Either both hold or none. */
export async function runWithIntent(statement: string, planned: PlannedWrite): Promise<Result> {
  const { Id, object_name, operation, parentId, before } = planned;
  const note = { Id, object_name, operation, parent_id: parentId ?? "", before: before ? JSON.stringify(before) : "" };
  const number = "SELECT last_insert_rowid() AS klor_intent";
  const [found] = await runAsOne<StoredRow>([
    statement,
    insertInto("ClientWriteIntent", note),
    operation === "update" ? selectFrom(object_name, { Id }).replace("SELECT", `${number},`) : number,
  ]);
  const { klor_intent, ...row } = found ?? {};
  return { intents: klor_intent ? [Number(klor_intent)] : [], row };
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
  const notes = await execQuery<Intent>({ query: "SELECT * FROM ClientWriteIntent ORDER BY local_id" });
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
  const { isUpdated, ...values } = compareRows(JSON.parse(notes[0]!.before), row);
  return isUpdated ? { operation: "update", values } : undefined;
}
