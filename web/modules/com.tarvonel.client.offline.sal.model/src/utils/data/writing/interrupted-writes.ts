/*
 * Turns the notes that broken-off saves have left in ClientWriteIntent into entries of the change
 * log. The notes are grouped by record, and each group becomes at most one change, which carries
 * the ids of its notes as `intents`. Groups without a resulting change are deleted here instead.
 */
import { AbstractExtension } from "#lib/api";
import { type Outcome, withFallback } from "#lib/utils";
import { sql } from "#lib/utils/sql";
import { groupsOf } from "../../groups.ts";
import { shareDescribe } from "../../meta-data/describes.ts";
import { reportUnreadable } from "../../meta-data/object-maps.ts";
import { execQuery, logger } from "../../query.ts";
import { selectFrom } from "../../statements.ts";
import type { Change } from "../../sync-data/change.ts";
import { writeSyncRecords } from "../../sync-data/change-log.ts";
import { beforeAll } from "../../sync-data/counted-fields.ts";
import { allIdsOf, currentIdOf } from "../../sync-data/open-records.ts";
import { compareRows, type StoredRow } from "./compare-rows.ts";
import { forgetIntents, type Intent, rowOf } from "./write-intent.ts";

/** Logs the changes of saves that were broken off. After a failure, the next call tries again. */
export function logInterruptedWrites(): Outcome<void> {
  return withFallback(logNotes(), (reason) =>
    logger().error(`Changes of interrupted saves are not in the change log yet: ${reason}`),
  );
}

/** Does so when the framework loads, since the page may have been closed in the middle of a save. */
export class InterruptedWritesExtension extends AbstractExtension {
  override perform(): Outcome<void> {
    return logInterruptedWrites();
  }
}

async function logNotes(): Promise<void> {
  const read = execQuery<Intent>({ query: sql`SELECT * FROM ClientWriteIntent ORDER BY local_id` });
  const notes = await withFallback(read, (reason) => {
    reportUnreadable("ClientWriteIntent", reason);
    return [];
  });
  const changes = { insertRecords: [] as Change[], updateRecords: [] as Change[], deleteRecords: [] as Change[] };
  const settled: number[] = [];
  // Notes written under an old id and under the one that replaced it belong to the same record, so
  // they are grouped by the current id. The query's order by local_id matters, since `findChange`
  // takes the last note for the latest write.
  for (const [Id, ofRecord] of groupsOf(notes, (note) => currentIdOf(note.Id))) {
    const intents = ofRecord.map(({ local_id }) => local_id);
    const { object_name: objectName, parent_id } = ofRecord[0]!;
    const found = await findChange(Id, ofRecord);
    if (!found) settled.push(...intents);
    else changes[`${found.operation}Records`].push({ Id, parentId: parent_id, objectName, intents, ...found.values });
  }
  if (settled.length > 0) forgetIntents(settled);
  await writeSyncRecords(changes);
}

/** The change that results from all noted writes of a record. */
async function findChange(
  recordId: string,
  notes: Intent[],
): Promise<{ operation: Intent["operation"]; values?: Pick<Change, "oldValues" | "newValues"> } | undefined> {
  // A final deletion outweighs earlier writes. The row is gone by then, so the old values come
  // from the note.
  const last = notes.at(-1)!;
  if (last.operation === "delete") return { operation: "delete", values: { oldValues: rowOf(last.before || "{}") } };
  const query = selectFrom(notes[0]!.object_name, { Id: allIdsOf(recordId) });
  const [row] = await execQuery<StoredRow>({ query });
  if (!row) return undefined;
  // This has to come before the notes are parsed: an insert's note has an empty `before`, which is
  // not valid JSON.
  if (notes.some(({ operation }) => operation === "insert")) return { operation: "insert" };
  const before = beforeAll(notes.map((note) => rowOf(note.before)));
  const { fields } = await shareDescribe(notes[0]!.object_name);
  // Takes just the noted columns from the row, as `compareRows` would report untouched ones as
  // changed from empty.
  const written = Object.keys(before).map((column) => [column, row[column] ?? null]);
  const { isUpdated, ...values } = compareRows(before, Object.fromEntries(written), fields);
  // If one save turned A into B and the next turned it back, A is compared with A and nothing is
  // logged.
  return isUpdated ? { operation: "update", values } : undefined;
}
