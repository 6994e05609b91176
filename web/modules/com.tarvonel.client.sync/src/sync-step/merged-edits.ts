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
import { stillDisputed } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/disputed-fields";
import { editIn } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/edits";
import {
  type Disputed,
  type Edit,
  isSame,
  type Merged,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/merge";
import { DELETED } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/notices";
import type { SyncConflict } from "./change-log.ts";
import type { SyncRecord } from "./described-records.ts";
import { runSql } from "./device-requests.ts";
import type { SyncStep } from "./sync-step.ts";
import { beingSaved, writeOnceSaved } from "./waiting-edits.ts";

/**
 * Merges the edits that wait for upload with the server's records, and stores the result in the logs and in the records on the
 * device. A record that is being saved at this moment is merged once the save is in the log: otherwise the server's values
 * would replace what was typed, without a question. Returns the ids of edited records, and of those among them for which the
 * server had news.
 */
export async function mergeEdits(
  records: readonly SyncRecord[],
  mergeRecord: (edits: Edit[], record: SyncRecord) => Merged,
): Promise<{ edited: string[]; news: string[] }> {
  const [edited, news] = [new Set<string>(), new Set<string>()];
  // an org may send a record twice, but counts must be added to it only once
  const byId = new Map(records.map((record) => [idOf(record), record]));
  const mergeOne = (id: string, own: readonly LoggedChange[]): Sql[] => {
    const record = byId.get(id)!;
    const { edits, disputed } = mergeRecord(own.map(editIn), record);
    const rewritten = own.flatMap((change, index) => rewriting(change, edits[index]!));
    edited.add(id);
    if (rewritten.length > 0) news.add(id);
    const stored = storing(own, edits);
    const asked = Object.keys(disputed).length > 0 ? disputing(id, disputed) : [];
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
  return { edited: [...edited], news: [...news] };
}

/**
 * Closes the questions about fields on which both sides agree by now, even if the records hold other unsent work, and those about
 * deleted records, since the server has these again. Returns the ids
 * of the records that were in dispute. If the technician has saved something else since the merge, that may have raised a new
 * question, which stays.
 */
export async function closeQuestions(step: SyncStep, ids: readonly string[]): Promise<string[]> {
  if (ids.length === 0) return [];
  const isAsked = sql`operation = 'update' AND error_type = 'conflict'`;
  const query = sql`SELECT Id, disputed FROM ClientSyncConflict WHERE Id IN (${ids}) AND ${isAsked}`;
  const asked = await runSql<Pick<SyncConflict, "Id" | "disputed">>(step, query);
  const closed = await rewriteLogs<{ Id: string }>(
    asked.map(({ Id }) => Id),
    (changes) => {
      const isAgreed = (id: string) => editsOf(id, changes)?.every(wantsNothing) ?? false;
      const settled = asked.flatMap(({ Id, disputed }) => {
        const edits = editsOf(Id, changes);
        if (!disputed || !edits) return [];
        const left = JSON.stringify(stillDisputed(JSON.parse(disputed), edits));
        return left === disputed ? [] : [update("ClientSyncConflict", { disputed: left }, { Id, disputed })];
      });
      // a technician who prefers the server's version gives up the other work, too
      const isSettled = sql`((disputed = '{}' OR error_message = ${DELETED}) AND override_flag IS NOT 'SERVER_OVERRIDE'
        OR Id IN (${asked.map(({ Id }) => Id).filter(isAgreed)}))`;
      const question = { Id: asked.map(({ Id }) => Id) };
      const isOver = sql`${isAsked} AND ${isSettled} AND Id NOT IN (SELECT Id FROM ClientWriteIntent)`;
      return [...settled, sql`${deleteFrom("ClientSyncConflict", question, isOver)} RETURNING Id`];
    },
  );
  return closed.map(({ Id }) => Id);
}

/** Undefined if the whole record counts as changed. */
function editsOf(id: string, changes: readonly LoggedChange[]): Edit[] | undefined {
  const own = changes.filter(({ Id }) => Id === id);
  return own.every(({ newValues }) => newValues) ? own.map(editIn) : undefined;
}

function wantsNothing({ base, mine }: Edit): boolean {
  return Object.entries(mine).every(([field, value]) => field === "Id" || isSame(value, base[field]));
}

/** The condition that no save of the record is on its way into the log. All statements here have it. */
function isSaved(id: string): Sql {
  return sql`${id} NOT IN (SELECT Id FROM ClientWriteIntent)`;
}

function idOf({ Id }: SyncRecord): string {
  return String(Id);
}

/** Asks the technician about what has arrived. Whether the server has taken an earlier version no longer matters. */
function disputing(Id: string, disputed: Disputed): Sql[] {
  return [
    update("ClientSyncLog", { sent: "" }, { Id }, isUnasked(Id), isSaved(Id)),
    renewingQuestion(Id, isSaved(Id)),
    ...asking(Id, sql`SELECT ${JSON.stringify(disputed)} AS news WHERE ${isSaved(Id)}`),
  ];
}

/**
 * If a record has no date, it gets the date of the version with which its edits were merged, and who made it. So does one that now
 * holds others' work: a page that was opened before has to notice.
 */
function dating(record: SyncRecord, hasNews: boolean): Sql[] {
  const Id = idOf(record);
  const LastModifiedDate = String(record["LastModifiedDate"] || "");
  const table = getTableForId(Id);
  if (!LastModifiedDate || !table) return [];
  const undated = hasNews ? {} : { LastModifiedDate: "" };
  const { LastModifiedById } = record as { LastModifiedById?: string };
  const version = { LastModifiedDate, ...(LastModifiedById && { LastModifiedById }) };
  return [update<string>(table, version, { Id, ...undated }, isSaved(Id))];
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
