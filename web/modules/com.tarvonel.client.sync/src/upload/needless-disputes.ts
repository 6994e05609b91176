import { answersField, notesInChecklists } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/answers";
import { conditionsFor, queryLiteral } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query-literal";
import { readComputedFields } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/computed-fields";
import { readCounts } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/counted-fields";
import type { SyncRecord } from "../syncevent/described-records.ts";
import { queryServer } from "../syncserviceplugin/requests.ts";
import type { SyncDataEvent } from "./sync-data-event.ts";

/**
 * The server doesn't know which values nobody has typed, and that people answer a checklist's questions side by side. Of whole
 * records it doesn't know either that the technician's own web services have changed them. Where that may be all to which it
 * objects, what it has comes here, and the technician is asked if there is anything to decide. Answers these records, and
 * whether the server had anything new.
 */
export async function lookAgain(
  step: SyncDataEvent,
  disputed: readonly string[],
  sent: ReadonlyMap<string, SyncRecord>,
): Promise<{ id: string; hasNews: boolean }[]> {
  const computed = disputed.length > 0 ? await readComputedFields() : [];
  const counted = await readCounts();
  const ofChecklists = [answersField(), ...notesInChecklists()];
  const hasAnswers = (id: string) => ofChecklists.some((field) => field in (sent.get(id) ?? {}));
  const isComputed = (id: string) => counted.has(id) || computed.some(({ recordId }) => recordId === id);
  const own = step._getState("IsFieldMergeEnabled") ? [] : await lastChangedByUser(step, disputed);
  const ids = disputed.filter((id) => hasAnswers(id) || isComputed(id) || own.includes(id));
  if (ids.length === 0) return [];
  const news: string[] = [];
  for (const id of ids) {
    const object = await step._describeObjectByKeyPrefix(id.slice(0, 3));
    await step._commonSyncObjectRecords(
      [{ value: object!.name, values: [id] }],
      "update.incremental",
      async (records) => {
        news.push(...(await step._findConflicts(records)));
      },
    );
  }
  return ids.map((id) => ({ id, hasNews: news.includes(id) }));
}

async function lastChangedByUser(step: SyncDataEvent, ids: readonly string[]): Promise<string[]> {
  const user = step._getUserId();
  if (!user) return [];
  const answers = [...new Set(ids.map((id) => id.slice(0, 3)))].flatMap((prefix) => {
    const among = ids.filter((id) => id.startsWith(prefix));
    return conditionsFor("Id", among).map(async (condition) => {
      const { name } = (await step._describeObjectByKeyPrefix(prefix))!;
      const question = `SELECT Id FROM ${name} WHERE LastModifiedById = ${queryLiteral(user)} AND ${condition}`;
      const answer = await queryServer<{ Id: string }>(question).catch(() => undefined);
      return (answer?.records ?? []).map(({ Id }) => Id);
    });
  });
  return (await Promise.all(answers)).flat();
}
