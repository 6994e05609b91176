import { KLOR } from "#lib/utils";
import { batchesOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/batches";
import { conditionsFor } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query-literal";
import { sqlName } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { goneAmong, isLongAgo } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/untold-deletions";
import { selectOwnLines } from "../ondemand/own-lines.ts";
import { IS_LOCAL } from "../purge/pending-work.ts";
import { absentFrom, type ObjectRequest } from "../syncevent/record-downloads.ts";
import type { SyncEvent } from "../syncevent.ts";
import { queryServer } from "../syncserviceplugin/requests.ts";
import { takeDeletions } from "./forget-records.ts";

/**
 * After a long holiday the server no longer tells of everything that was deleted meanwhile. A line that the office has taken
 * off an order or a case would be printed and paid for ever after: the device asks for what it has. It always asks for tasks:
 * the server doesn't tell of those that have gone to a colleague, and no purge takes them.
 */
export async function findUntoldDeletions(step: SyncEvent): Promise<void> {
  const [last, now] = [await step._getLastSyncTime("DELETE"), step._getState("LAST_SYNC_TIME_DELETE")];
  if (!isLongAgo(String(last), String(now))) return findGoneTasks(step);
  const own = await step._initSQLServiceRequest<{ name: string }>({ query: selectOwnLines() });
  const objects = new Set([
    ...["Service_Order", "Service_Order_Line"].map(KLOR.getCustomObjectName),
    "Case",
    "Task",
    ...own.map(({ name }) => name),
  ]);
  await askForDeletions(step, [...objects]);
}

/** Without an answer the next data sync asks again. */
async function findGoneTasks(step: SyncEvent): Promise<void> {
  if (!step._isTableInDatabase("Task")) return;
  const query = `SELECT Id FROM Task WHERE NOT ${IS_LOCAL}`;
  const ids = await step._readIds(query);
  const ask = async (question: string) => (await queryServer<{ Id: string }>(question).catch(() => undefined))?.records;
  await takeDeletions(step, "Task", await goneAmong("Task", ids, ask));
}

/**
 * The org's own code may delete what it has just been given, such as a part that it adds to another line. It takes that for the
 * technician's own deletion, and doesn't tell of it. What it has only given to others stays.
 */
export async function findDeletedUploads(step: SyncEvent, requests: readonly ObjectRequest[]): Promise<void> {
  const fetched = (step._getState("TX_FETCH_RECORD_IDS") ?? {}) as Record<string, true>;
  for (const { value, values } of requests) {
    const missing = values.filter((id) => !fetched[id]);
    await takeDeletions(step, value, await deletedAmong(value, missing));
  }
}

/** Of records that the server doesn't send: those that it has deleted, and not only hidden from the technician. */
export async function deletedAmong(objectName: string, ids: readonly string[]): Promise<string[]> {
  const answers = conditionsFor("Id", ids).map((condition) => {
    const question = `SELECT Id FROM ${objectName} WHERE IsDeleted = true AND ${condition}`;
    return queryServer<{ Id: string }>(question, "queryAll").catch(() => undefined);
  });
  return (await Promise.all(answers)).flatMap((answer) => answer?.records ?? []).map(({ Id }) => Id);
}

/** Deletes which of the device's records of these objects the server has no more. */
export async function askForDeletions(step: SyncEvent, objects: readonly string[]): Promise<void> {
  for (const object of objects.filter((name) => step._isTableInDatabase(name))) {
    const query = `SELECT Id FROM ${sqlName(object)} WHERE NOT ${IS_LOCAL}`;
    for (const ids of batchesOf(await step._readIds(query))) {
      const reply = await step._commonSyncObjectRecordBatch(object, ids);
      await takeDeletions(step, object, absentFrom(reply, object));
    }
  }
}
