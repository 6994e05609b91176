import { translateWords } from "#toolkit/core/texts";
import { getConsole } from "../utils/colleagues.ts";
import { execQuery } from "../utils/query.ts";
import { isLocalId } from "../utils/sync-data/change.ts";
import { writeSyncRecords } from "../utils/sync-data/change-log.ts";
import { readLoggedRows } from "../utils/sync-data/logged-rows.ts";
import { allIdsOf, currentIdOf } from "../utils/sync-data/open-records.ts";
import { syncEnds } from "../utils/sync-data/sync-end.ts";
import { linesOfOrder } from "./lines-of-order.ts";
import { failure } from "./step-failure.ts";

const NOT_SENT = "Your changes have not reached the server yet. Please try again after the next sync.";

/**
 * Sends the org what was done with the record and its lines. Without it, a service there would bill the order as it was
 * before, and a page wouldn't find a new order. Fails if that can't be done. What a successful sync leaves behind, such
 * as a conflict, stops nobody.
 */
export async function sendChanges(recordId: string): Promise<void> {
  if (await isWaiting(recordId)) await syncEnds(); // the running sync may be sending them
  let isSent = true;
  if (await isWaiting(recordId)) {
    await getConsole()?.getSyncImpl?.()?.performSync("AGGRESSIVE");
    isSent = (await syncEnds()) || !(await isWaiting(recordId)); // what failed may have been something else
  }
  if (!isSent || isLocalId(currentIdOf(recordId))) throw failure(translateWords(NOT_SENT), "INFO");
}

/**
 * Whether something of the record waits for a sync. Photos don't count, which are uploaded after a sync, perhaps for
 * minutes. Nor do changes that the technician still has to decide about: they stay where they are. New and deleted
 * records that the org has refused do count, since each sync tries them again.
 */
async function isWaiting(recordId: string): Promise<boolean> {
  await writeSyncRecords({}); // after that, saves that have begun are in the log
  const ids = allIdsOf(recordId);
  // those that are saved on pages of their own are logged without their header
  const lines = await linesOfOrder(recordId);
  const changed = [...ids, ...lines.map(({ Id }) => Id!)];
  const query = "SELECT Id FROM ClientSyncConflict WHERE operation = 'update' AND coalesce(override_flag, '') = ''";
  const [rows, undecided] = await Promise.all([readLoggedRows(changed, ids), execQuery<{ Id: string }>({ query })]);
  const staying = new Set(undecided.map(({ Id }) => Id));
  return rows.some(({ Id, record_type }) => record_type !== "attachment" && !staying.has(Id));
}
