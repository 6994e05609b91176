import { KLOR } from "#lib/utils";
import { sql, sqlName } from "#lib/utils/sql";
import { isLongAgo } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/untold-deletions";
import { readIds } from "../sync-step/described-records.ts";
import { runSql } from "../sync-step/device-requests.ts";
import type { ObjectRequest } from "../sync-step/record-downloads.ts";
import { readLastSyncTime } from "../sync-step/sync-times.ts";
import { isTableInDatabase } from "../sync-step/tables.ts";
import type { SyncStep } from "../sync-step.ts";
import { IS_LOCAL } from "../utils/pending-work.ts";
import { idsAtServer, readAtServer } from "./at-server.ts";
import { selectOwnLines } from "./belonging-records.ts";
import { takeDeletions } from "./take-deletions.ts";

/**
 * Asks the server which of the device's records it still has. After a long holiday it no longer reports all deletions, and a
 * line that the office has removed from an order or a case would be printed and paid for ever after. Tasks are checked in
 * every sync, because the server doesn't report those that have gone to a colleague, and no purge removes them.
 */
export async function findUntoldDeletions(step: SyncStep): Promise<void> {
  const [last, now] = [await readLastSyncTime(step, "DELETE"), step._getState("LAST_SYNC_TIME_DELETE")];
  if (!isLongAgo(String(last), String(now))) return findGoneTasks(step);
  const own = await runSql<{ name: string }>(step, selectOwnLines());
  const objects = new Set([
    ...["Service_Order", "Service_Order_Line"].map(KLOR.getCustomObjectName),
    "Case",
    "Task",
    ...own.map(({ name }) => name),
  ]);
  await askForDeletions(step, [...objects]);
}

/** If there is no answer, the next data sync asks again. */
async function findGoneTasks(step: SyncStep): Promise<void> {
  if (!isTableInDatabase("Task")) return;
  const ids = await readIds(step, sql`SELECT Id FROM Task WHERE NOT ${IS_LOCAL}`);
  const there = new Set(await idsAtServer("Task", ids).catch(() => ids));
  const gone = ids.filter((id) => !there.has(id));
  await takeDeletions(step, "Task", gone);
}

/**
 * Finds uploaded records that the org's own code deleted at once, such as a part that it has merged into another line. The
 * server takes that for the technician's own deletion, and doesn't report it. Records that the org has only given to others
 * stay.
 */
export async function findDeletedUploads(step: SyncStep, requests: readonly ObjectRequest[]): Promise<void> {
  const fetched = step._getState("TX_FETCH_RECORD_IDS") ?? {};
  for (const { value, values } of requests) {
    const missing = values.filter((id) => !fetched[id]);
    await takeDeletions(step, value, await deletedAmong(value, missing));
  }
}

/** Finds the records that are deleted at the server, and not just hidden from the technician. */
export function deletedAmong(objectName: string, ids: readonly string[]): Promise<string[]> {
  return idsAtServer(objectName, ids, { more: "AND IsDeleted = true", isDeleted: true }).catch(() => []);
}

/** Deletes the device's records of these objects that the server no longer has. */
export async function askForDeletions(step: SyncStep, objects: readonly string[]): Promise<void> {
  for (const value of objects.filter((name) => isTableInDatabase(name))) {
    const values = await readIds(step, sql`SELECT Id FROM ${sqlName(value)} WHERE NOT ${IS_LOCAL}`);
    for await (const { absent } of readAtServer(step, [{ value, values }])) await takeDeletions(step, value, absent);
  }
}
