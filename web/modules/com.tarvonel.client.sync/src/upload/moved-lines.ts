import { KLOR } from "#lib/utils";
import { batchesOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/batches";
import { queryLiteral } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query-literal";
import { sqlName } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { IS_LOCAL } from "../purge/pending-work.ts";
import type { SyncEvent } from "../syncevent.ts";
import { queryServer } from "../syncserviceplugin/requests.ts";

declare module "../api.ts" {
  interface RunState {
    HAS_LOOKED_FOR_MOVED_LINES?: boolean;
  }
}

/** So many fit into the address of a query, each with its order. */
const LINES_PER_QUERY = 200;

/**
 * When the office splits an order, the server tells of the lines that go to another one only where the device has that, too.
 * Else they would stay in the old one's sums, and in the report that the customer signs. Without an answer the next data sync
 * asks again, and syncs that a save has begun leave it to that: they are to be over soon.
 */
export async function fetchMovedLines(step: SyncEvent): Promise<void> {
  if (step.getSyncManager().getSyncType() === "AGGRESSIVE") return;
  if (step._getState("HAS_LOOKED_FOR_MOVED_LINES")) return; // a sync of several passes asks once: some devices have thousands
  step._setState("HAS_LOOKED_FOR_MOVED_LINES", true);
  const [orders, lines] = ["Service_Order", "Service_Order_Line"].map(KLOR.getCustomObjectName) as [string, string];
  if (!step._isTableInDatabase(orders) || !(await step._getColumns(lines))?.[orders]) return;
  const query = `SELECT Id, ${sqlName(orders)} AS owner FROM ${sqlName(lines)}
    WHERE NOT ${IS_LOCAL} AND owner IN (SELECT Id FROM ${sqlName(orders)} WHERE NOT ${IS_LOCAL}) ORDER BY owner`;
  const rows = await step._initSQLServiceRequest<{ Id: string; owner: string }>({ query });
  const answers = batchesOf(rows, LINES_PER_QUERY).map(async (batch) => {
    const ids = batch.map(({ Id }) => queryLiteral(Id));
    const owners = new Set(batch.map(({ owner }) => queryLiteral(owner)));
    const question = `SELECT Id FROM ${lines} WHERE Id IN (${ids}) AND ${orders} NOT IN (${[...owners]})`;
    const answer = await queryServer<{ Id: string }>(question).catch(() => undefined);
    return (answer?.records ?? []).map(({ Id }) => Id);
  });
  const values = (await Promise.all(answers)).flat();
  await step._commonSyncObjectRecords([{ value: lines, values }], "update.incremental");
}
