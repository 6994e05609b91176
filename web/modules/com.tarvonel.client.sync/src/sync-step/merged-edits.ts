import { type Sql, sql, sqlName } from "#lib/utils/sql";
import type { SqlValue } from "#lib/utils/sql-literal";
import {
  answersField,
  changedAnswers,
  withAnswers,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/fields/checklist-answers";
import { getTableForId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/object-maps";
import { deleteFrom, update } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import type { LoggedChange } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import { rewriteLogs } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change-log";
import {
  asking,
  isUnasked,
  renewingQuestion,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/conflicts";
import { adding, countedIn } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/counted-fields";
import { editIn } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/edits";
import {
  type Edit,
  isSame,
  type Merged,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/merge";
import type { SyncRecord } from "./described-records.ts";
import { beingSaved, writeOnceSaved } from "./waiting-edits.ts";

/**
 * Merges the edits that wait for upload with the server's records, and stores the result in the logs and in the records on the
 * device. A record that is being saved at this moment is merged once the save is in the log: otherwise the server's values
 * would replace what was typed, without a question. Returns the ids of records for which the server had news, and of those where
 * the server already has everything that the technician wants.
 */
export async function mergeEdits(
  records: readonly SyncRecord[],
  mergeRecord: (edits: Edit[], record: SyncRecord) => Merged,
): Promise<{ news: string[]; agreed: string[] }> {
  const [news, agreed] = [new Set<string>(), new Set<string>()];
  // an org may send a record twice, but counts must be added to it only once
  const byId = new Map(records.map((record) => [idOf(record), record]));
  const mergeOne = (id: string, own: readonly LoggedChange[]): Sql[] => {
    const record = byId.get(id)!;
    const { edits, disputed } = mergeRecord(own.map(editIn), record);
    const rewritten = own.flatMap((change, index) => rewriting(change, edits[index]!));
    if (rewritten.length > 0) news.add(id);
    if (edits.slice(0, own.length).every(isAgreed)) agreed.add(id);
    else agreed.delete(id); // a save has come in between
    const stored = storing(own, edits);
    const asked = Object.keys(disputed).length > 0 ? disputing(id) : [];
    return [...asked, ...rewritten, ...stored, ...dating(record, stored.length > 0)];
  };
  await writeOnceSaved([...byId.keys()], (ids) =>
    rewriteLogs(ids, (changes) => {
      const statements = ids.flatMap((id) => {
        const own = changes.filter(({ Id, newValues }) => Id === id && newValues);
        return own.length > 0 ? mergeOne(id, own) : [];
      });
      return statements.length > 0 ? [...statements, beingSaved(ids)] : [];
    }),
  );
  return { news: [...news], agreed: [...agreed] };
}

/**
 * Closes the questions about records on which both sides agree. Returns the ids of those that were in dispute. If the technician
 * has saved something else since the merge, that may have raised a new question, which stays.
 */
export async function closeQuestions(ids: readonly string[]): Promise<string[]> {
  if (ids.length === 0) return [];
  const closed = await rewriteLogs<{ Id: string }>(ids, (changes) => {
    const open = changes.filter((change) => !change.newValues || !isAgreed(editIn(change))).map(({ Id }) => Id);
    const Id = ids.filter((id) => !open.includes(id));
    const question = { Id, operation: "update", error_type: "conflict" } as const;
    return [
      sql`${deleteFrom("ClientSyncConflict", question, sql`Id NOT IN (SELECT Id FROM ClientWriteIntent)`)} RETURNING Id`,
    ];
  });
  return closed.map(({ Id }) => Id);
}

/** The condition that no save of the record is on its way into the log. All statements here have it. */
function isSaved(id: string): Sql {
  return sql`${id} NOT IN (SELECT Id FROM ClientWriteIntent)`;
}

function idOf({ Id }: SyncRecord): string {
  return String(Id);
}

/** Asks the technician about what has arrived. Whether the server has taken an earlier version no longer matters. */
function disputing(Id: string): Sql[] {
  return [
    update("ClientSyncLog", { sent: "" }, { Id }, isUnasked(Id), isSaved(Id)),
    renewingQuestion(Id, isSaved(Id)),
    ...asking(Id, sql`SELECT 1 WHERE ${isSaved(Id)}`),
  ];
}

function isAgreed({ base, mine }: Edit): boolean {
  return Object.entries(mine).every(([field, value]) => field === "Id" || isSame(value, base[field]));
}

/**
 * If a record has no date, it gets the date of the version with which its edits were merged. So does one that now holds others'
 * work: a page that was opened before has to notice.
 */
function dating(record: SyncRecord, hasNews: boolean): Sql[] {
  const Id = idOf(record);
  const LastModifiedDate = String(record["LastModifiedDate"] || "");
  const table = getTableForId(Id);
  if (!LastModifiedDate || !table) return [];
  const undated = hasNews ? {} : { LastModifiedDate: "" };
  return [update<string>(table, { LastModifiedDate }, { Id, ...undated }, isSaved(Id))];
}

function rewriting({ Id, changeType, oldValues, newValues }: LoggedChange, { base, mine }: Edit): Sql[] {
  if (JSON.stringify([oldValues ?? {}, newValues]) === JSON.stringify([base, mine])) return [];
  const values = { old_values: JSON.stringify(base), new_values: JSON.stringify(mine) };
  if (!changeType) return [update("ClientSyncLog", values, { Id }, isSaved(Id))];
  return [update("ClientSuccSyncLog", values, { Id, change_type: changeType }, isSaved(Id))];
}

/**
 * Also stores merged values in the record if others' changes have become part of them. The record holds what was typed last.
 */
function storing(changes: readonly LoggedChange[], edits: readonly Edit[]): Sql[] {
  const last = new Map(changes.flatMap(({ newValues }, at) => Object.keys(newValues!).map((field) => [field, at])));
  return Array.from(last, ([field, at]) => {
    const { Id, newValues } = changes[at]!;
    const [{ base, mine }, before] = [edits[at]!, newValues![field]];
    const value = mine[field];
    if (value === before) return [];
    const column = sqlName(field);
    // only what others have changed: the record may hold more answers and counts than the log
    const answers = field === answersField() && withAnswers(column, changedAnswers(before, value));
    const count = countedIn(base).includes(field) && adding(field, Number(value) - Number(before));
    const stored = answers || count || sql`${value as SqlValue}`;
    return sql`UPDATE ${sqlName(getTableForId(Id)!)} SET ${column} = ${stored} WHERE Id = ${Id} AND ${isSaved(Id)}`;
  }).flat();
}
