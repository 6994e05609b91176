import { KLOR } from "#lib/utils";
import { batchesOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/batches";
import { queryLiteral } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query-literal";
import { isLocalId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import { linesOf } from "../download/belonging-records.ts";
import { takeDeletions } from "../download/take-deletions.ts";
import type { SyncStep } from "../sync-step.ts";
import { queryServer } from "../utils/requests.ts";
import type { WantedRecord } from "./download-record.ts";
import { findOwnLines } from "./own-lines.ts";
import type { ServerRecord } from "./server-record.ts";

/**
 * Deletes the lines of a record that others have deleted since it came to the device. The server may also have left out a line
 * for another reason, so it is asked about each one that it didn't send with the record.
 */
export async function takeLostLines(
  step: SyncStep,
  { recordId, objectName }: WantedRecord,
  { lines }: ServerRecord,
): Promise<void> {
  const sent = new Set(lines.flatMap(({ records }) => records.map(({ Id }) => Id)));
  const packageLines = { name: KLOR.getCustomObjectName("Service_Order_Line"), ids: await linesOf(step, [recordId]) };
  for (const { name, ids } of [packageLines, ...(await findOwnLines(recordId, objectName))]) {
    for (const missing of batchesOf(ids.filter((id) => !sent.has(id) && !isLocalId(id)))) {
      const query = `SELECT Id FROM ${name} WHERE Id IN (${missing.map(queryLiteral)})`;
      const answer = await queryServer<{ Id: string }>(query).catch(() => undefined);
      if (!answer?.done) continue;
      const there = new Set(answer.records.map(({ Id }) => Id));
      const gone = missing.filter((id) => !there.has(id));
      await takeDeletions(step, name, gone);
    }
  }
}
