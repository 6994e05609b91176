import { batchesOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/batches";
import { conditionsFor } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query-literal";
import { absentFrom, type ObjectRequest, recordsIn } from "../sync-step/record-downloads.ts";
import type { SyncStep } from "../sync-step.ts";
import { queryServer } from "../syncserviceplugin/requests.ts";

/** Which records the server has whose field holds one of the values, and of which `more` is true. Fails where it doesn't answer. */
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

/** What the server has of these records; nothing of it is stored. `absent` are those that it has no more, or not for this technician. */
export async function* readAtServer(step: SyncStep, requests: readonly ObjectRequest[]) {
  for (const { value: objectName, values } of requests) {
    for (const batch of batchesOf(values)) {
      const reply = await step._commonSyncObjectRecordBatch(objectName, batch);
      yield { objectName, reply, records: recordsIn(reply[0]), absent: absentFrom(reply, objectName) };
    }
  }
}
