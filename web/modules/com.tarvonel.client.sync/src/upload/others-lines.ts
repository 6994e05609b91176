import { KLOR } from "#lib/utils";
import { sqlLiteral } from "#lib/utils/sql-literal";
import { conditionsFor } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query-literal";
import { sqlName } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { readComputedFields } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/computed-fields";
import { currentIdOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import { IS_LOCAL } from "../purge/pending-work.ts";
import type { SyncEvent } from "../syncevent.ts";
import { queryServer } from "../syncserviceplugin/requests.ts";

/**
 * The server no longer tells of lines in orders that the office has given to a colleague. Where the technician had worked on one
 * before, its sum would be made anew without what the colleague has put on it.
 */
export async function fetchOthersLines(step: SyncEvent): Promise<void> {
  if (step._getState("HAS_COMPUTED_ANEW")) return; // sums are made anew in one pass only
  const computed = (await readComputedFields()).map(({ recordId }) => currentIdOf(recordId));
  const [orders, lines] = ["Service_Order", "Service_Order_Line"].map(KLOR.getCustomObjectName) as [string, string];
  if (computed.length === 0 || !(await step._getColumns(orders))?.["OwnerId"]) return;
  if (!(await step._getColumns(lines))?.[orders]) return;
  const query = `SELECT Id FROM ${sqlName(orders)}
    WHERE Id IN (${sqlLiteral(computed)}) AND NOT ${IS_LOCAL} AND OwnerId <> ${sqlLiteral(step._getUserId())}`;
  const ids = await step._readIds(query);
  if (ids.length === 0) return;
  step._setState("ORDERS_LACKING_LINES", ids);
  const answers = await Promise.all(
    conditionsFor(orders, ids).map((condition) =>
      queryServer<{ Id: string }>(`SELECT Id FROM ${lines} WHERE ${condition}`),
    ),
  );
  const values = answers.flatMap(({ records }) => records.map(({ Id }) => Id));
  await step._commonSyncObjectRecords([{ value: lines, values }], "update.incremental");
  step._setState("ORDERS_LACKING_LINES", undefined);
}
