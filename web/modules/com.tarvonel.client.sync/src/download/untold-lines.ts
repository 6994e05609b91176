/** Fetches lines that the server doesn't report by itself, because they or their order have moved. */

import { KLOR } from "#lib/utils";
import { sql, sqlName } from "#lib/utils/sql";
import { batchesOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/batches";
import { queryLiteral } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query-literal";
import { readComputedFields } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/computed-fields";
import { currentIdOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import { readIds } from "../sync-step/described-records.ts";
import { runSql } from "../sync-step/device-requests.ts";
import { columnsOf, isTableInDatabase } from "../sync-step/tables.ts";
import type { SyncStep } from "../sync-step.ts";
import { IS_LOCAL } from "../utils/pending-work.ts";
import { queryServer } from "../utils/requests.ts";
import { idsAtServer, readAtServer } from "./at-server.ts";
import { takeAway } from "./take-deletions.ts";

declare module "../api.ts" {
  interface RunState {
    HAS_LOOKED_FOR_MOVED_LINES?: boolean;
  }
}

/** As many as fit into the address of a query, even if each is in another order. */
const LINES_PER_QUERY = 100;

/**
 * Finds lines that have gone to another order, for instance because the office has split one. The server reports them only if
 * the other order is the technician's, too. Otherwise they would stay in the sums of the old one, and in the report that the
 * customer signs. If there is no answer, the next data sync asks again. Syncs that follow a save don't ask, since they have to
 * be short.
 */
export async function fetchMovedLines(step: SyncStep): Promise<void> {
  if (step.getSyncManager().getSyncType() === "AGGRESSIVE") return;
  // a sync of several passes asks only once, since some devices have thousands of lines
  if (step._getState("HAS_LOOKED_FOR_MOVED_LINES")) return;
  step._setState("HAS_LOOKED_FOR_MOVED_LINES", true);
  const [orders, lines] = ["Service_Order", "Service_Order_Line"].map(KLOR.getCustomObjectName) as [string, string];
  if (!isTableInDatabase(orders) || !(await columnsOf(step, lines))[orders]) return;
  // looks up the order of each line, since "IN" would go through all orders on the device
  const isHere = sql`EXISTS (SELECT 1 FROM ${sqlName(orders)}
    WHERE Id = ${sqlName(lines)}.${sqlName(orders)} AND NOT ${IS_LOCAL})`;
  const query = sql`SELECT Id, ${sqlName(orders)} AS owner FROM ${sqlName(lines)}
    WHERE NOT ${IS_LOCAL} AND ${isHere} ORDER BY owner`;
  const rows = await runSql<{ Id: string; owner: string }>(step, query);
  const answers = batchesOf(rows, LINES_PER_QUERY).map((batch) =>
    findMoved(batch, orders, lines).catch(() => undefined),
  );
  const found = (await Promise.all(answers)).flatMap((answer) => answer ?? []);
  const moved = found.flatMap((batch) => batch.moved);
  await step._commonSyncObjectRecords([{ value: lines, values: moved }], "update.incremental");
  const hidden = { value: lines, values: found.flatMap((batch) => batch.hidden) };
  for await (const { absent } of readAtServer(step, [hidden])) await takeAway(step, lines, absent);
}

/**
 * Only counts the lines at first, since they are nearly always where they were. If a line can't be seen while others of its
 * old order can, it has gone to an order that the technician may not see. If no line of an order can be seen, the whole order
 * has gone to others.
 */
async function findMoved(batch: { Id: string; owner: string }[], orders: string, lines: string) {
  const among = (rows: typeof batch) => `Id IN (${rows.map(({ Id }) => queryLiteral(Id))})`;
  const places = [...new Set(batch.map(({ owner }) => owner))].map((order) => {
    return `(${orders} = ${queryLiteral(order)} AND ${among(batch.filter(({ owner }) => owner === order))})`;
  });
  const present = await queryServer(`SELECT COUNT() FROM ${lines} WHERE ${places.join(" OR ")}`);
  if (present.totalSize === batch.length) return { moved: [], hidden: [] };
  const { records } = await queryServer<Record<string, string>>(
    `SELECT Id, ${orders} FROM ${lines} WHERE ${among(batch)}`,
  );
  const seen = new Map(records.map((line) => [line["Id"], line[orders]!]));
  const seenOwners = new Set(seen.values());
  return {
    moved: batch.flatMap(({ Id, owner }) => (seen.has(Id) && seen.get(Id) !== owner ? Id : [])),
    hidden: batch.flatMap(({ Id, owner }) => (seen.has(Id) || !seenOwners.has(owner) ? [] : Id)),
  };
}

/**
 * Fetches the lines of orders that the office has given to a colleague, since the server no longer reports them. If the
 * technician has worked on such an order, its sum would otherwise be computed without the colleague's lines.
 */
export async function fetchOthersLines(step: SyncStep): Promise<void> {
  if (step._getState("HAS_COMPUTED_ANEW")) return; // sums are recomputed in one pass only
  const computed = (await readComputedFields()).map(({ recordId }) => currentIdOf(recordId));
  const [orders, lines] = ["Service_Order", "Service_Order_Line"].map(KLOR.getCustomObjectName) as [string, string];
  if (computed.length === 0 || !(await columnsOf(step, orders))["OwnerId"]) return;
  if (!(await columnsOf(step, lines))[orders]) return;
  const query = sql`SELECT Id FROM ${sqlName(orders)}
    WHERE Id IN (${computed}) AND NOT ${IS_LOCAL} AND OwnerId <> ${step._getUserId()}`;
  const ids = await readIds(step, query);
  if (ids.length === 0) return;
  step._setState("ORDERS_LACKING_LINES", ids);
  const values = await idsAtServer(lines, ids, { field: orders });
  await step._commonSyncObjectRecords([{ value: lines, values }], "update.incremental");
  step._setState("ORDERS_LACKING_LINES", undefined);
}
