import { batchesOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/batches";
import { conditionsFor } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query-literal";
import { absentFrom, fetchRecords, type ObjectRequest, recordsIn } from "../sync-step/record-downloads.ts";
import type { SyncStep } from "../sync-step.ts";
import { queryServer } from "../utils/requests.ts";

/**
 * Returns the ids of the server's records whose field holds one of the values. `more` is a further condition. Fails if the
 * server doesn't answer.
 */
export async function idsAtServer(
  objectName: string,
  values: readonly string[],
  { field = "Id", more = "", isDeleted = false } = {},
): Promise<string[]> {
  const questions = conditionsFor(field, values).map(
    (listed) => `SELECT Id FROM ${objectName} WHERE ${listed} ${more}`,
  );
  const ask = (question: string) => queryServer<{ Id: string }>(question, isDeleted ? "queryAll" : "query");
  return (await Promise.all(questions.map(ask))).flatMap(({ records }) => records.map(({ Id }) => Id));
}

/**
 * Reads records at the server without storing them. `absent` lists those that no longer exist there, or that this technician
 * can't see.
 */
export async function* readAtServer(step: SyncStep, requests: readonly ObjectRequest[]) {
  for (const { value: objectName, values } of requests) {
    for (const batch of batchesOf(values)) {
      const reply = await fetchRecords(step, objectName, batch);
      yield { objectName, reply, records: recordsIn(reply[0]), absent: absentFrom(reply, objectName) };
    }
  }
}
