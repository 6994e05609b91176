/*
 * Brings the edits waiting in ClientSyncLog and ClientSuccSyncLog together with records from the
 * server, using a merge function that the caller passes in. For each record that has such edits it
 * builds SQL statements: some put a dispute before the technician, some rewrite log rows, and some
 * store the changed values in the record's own table. The statements go back to `rewriteLogs` as
 * one flat list for all records.
 */
import { type SqlValue, sqlLiteral } from "#lib/utils/sql-literal";
import {
  answersField,
  changedAnswers,
  withAnswers,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/answers";
import { getTableForId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/object-maps";
import { deleteFrom, sqlName, update } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import type {
  FieldValues,
  LoggedChange,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import { rewriteLogs } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change-log";
import { asking } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/conflicts";
import {
  type Counts,
  countFrom,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/counted-fields";
import type { Edit, Merged } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/merge";
import type { SyncRecord } from "./described-records.ts";

/** Merges what waits for upload with what the server has, and writes that down: in the logs, and in the records as they stand here. */
export async function mergeEdits(
  records: readonly SyncRecord[],
  mergeRecord: (edits: Edit[], record: SyncRecord) => Merged,
  counts: ReadonlyMap<string, Counts> = new Map(),
): Promise<void> {
  if (records.length === 0) return;
  const ids = records.map(({ Id }) => String(Id));
  await rewriteLogs(ids, (changes) =>
    records.flatMap((record) => {
      const Id = String(record["Id"]);
      // Changes without new values have nothing to merge. A record left with none yields no
      // statements.
      const own = changes.filter((change) => change.Id === Id && change.newValues);
      if (own.length === 0) return [];
      const { edits, disputed } = mergeRecord(own.map(editIn), record);
      // Entries are matched by position, so `mergeRecord` has to return one edit per change, in
      // the same order. Where several changes set the same field, the last one wins.
      const values: FieldValues = Object.assign(
        {},
        ...own.map(({ newValues }, at) => changedIn(newValues!, edits[at]!.mine)),
      );
      return [
        ...(disputed.length > 0 ? disputing(Id) : []),
        ...own.flatMap((change, at) => rewriting(change, edits[at]!)),
        ...(Object.keys(values).length > 0 ? storing(Id, values, own, counts.get(Id)) : []),
      ];
    }),
  );
}

function editIn({ oldValues, newValues, isSent }: LoggedChange): Edit {
  return { base: oldValues ?? {}, mine: newValues!, isOnItsWay: isSent };
}

/**
 * With A=1, B=2 before and A=1, B=3, C=4 after, this gives B=3 and C=4. A field that is missing
 * afterwards isn't reported.
 */
function changedIn(before: FieldValues, after: FieldValues): FieldValues {
  return Object.fromEntries(Object.entries(after).filter(([field, value]) => value !== before[field]));
}

/**
 * They decide about what has arrived: an answer that got lost before counts no more. Who is being asked already, or has decided,
 * isn't asked again.
 */
function disputing(Id: string): string[] {
  const isDisputed = `Id IN (SELECT Id FROM ClientSyncConflict WHERE error_type = 'conflict')`;
  // The delete clears a row of another error type first, as its Id would otherwise make the last
  // condition false. With a conflict row present, all three statements leave things alone.
  return [
    `${update("ClientSyncLog", { sent: "" }, { Id })} AND NOT ${isDisputed}`,
    `${deleteFrom("ClientSyncConflict", { Id })} AND NOT ${isDisputed}`,
    asking(Id, `WHERE ${sqlLiteral(Id)} NOT IN (SELECT Id FROM ClientSyncConflict)`),
  ];
}

function rewriting({ Id, changeType, oldValues, newValues }: LoggedChange, { base, mine }: Edit): string[] {
  // Missing old values count as an empty object, so they don't cause a rewrite when the base is
  // empty too.
  const [before, after] = [
    [oldValues ?? {}, newValues],
    [base, mine],
  ].map((values) => JSON.stringify(values));
  if (before === after) return [];
  const values = { old_values: JSON.stringify(base), new_values: JSON.stringify(mine) };
  return [
    changeType
      ? update("ClientSuccSyncLog", values, { Id, change_type: changeType })
      : update("ClientSyncLog", values, { Id }),
  ];
}

/** Who is just saving further answers to a checklist keeps them. */
function storing(Id: string, values: FieldValues, own: readonly LoggedChange[], counts?: Counts): string[] {
  const assignments = Object.entries(values).map(([field, value]) => {
    // Takes the latest logged value from before the merge, so that only answers differing from it
    // are laid over the column.
    const before = own.findLast(({ newValues }) => field in newValues!)?.newValues?.[field];
    const isShared = field === answersField();
    return `${sqlName(field)} = ${isShared ? withAnswers(sqlName(field), changedAnswers(before, value)) : sqlLiteral(value as SqlValue)}`;
  });
  // Needs at least one value, since an UPDATE with an empty SET is invalid; the caller checks
  // that.
  return [
    `UPDATE ${sqlName(getTableForId(Id)!)} SET ${assignments} WHERE Id = ${sqlLiteral(Id)}`,
    ...(counts ? [countFrom(Id, counts, values)] : []),
  ];
}
