import { sql } from "#lib/utils/sql";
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
 * Sends the changes to the record and its lines to the org. Otherwise a service there would bill an outdated order, and
 * a page wouldn't find a new one. Fails if they can't be sent. If the sync succeeds but leaves something behind, such as
 * a conflict, the technician may go on.
 */
export async function sendChanges(recordId: string): Promise<void> {
  if (await isWaiting(recordId)) await syncEnds(); // the running sync may be sending them
  let isSent = true;
  if (await isWaiting(recordId)) {
    await getConsole()?.getSyncImpl?.()?.performSync("AGGRESSIVE");
    isSent = (await syncEnds()) || !(await isWaiting(recordId)); // a failed sync may have sent these changes all the same
  }
  if (!isSent || isLocalId(currentIdOf(recordId))) throw failure(translateWords(NOT_SENT), "INFO");
}

/**
 * Whether changes to the record wait for a sync. Photos don't count: they are uploaded after a sync, which may take
 * minutes. Nor do changes that the technician still has to decide about, since no sync sends them. New and deleted
 * records that the org has refused do count, since each sync tries them again.
 */
async function isWaiting(recordId: string): Promise<boolean> {
  await writeSyncRecords({}); // also logs saves that have just begun
  const ids = allIdsOf(recordId);
  // lines saved on pages of their own are logged without their header
  const lines = await linesOfOrder(recordId);
  const changed = [...ids, ...lines.map(({ Id }) => Id!)];
  const query = sql`SELECT Id FROM ClientSyncConflict WHERE operation = 'update' AND coalesce(override_flag, '') = ''`;
  const [rows, undecided] = await Promise.all([readLoggedRows(changed, ids), execQuery<{ Id: string }>({ query })]);
  const staying = new Set(undecided.map(({ Id }) => Id));
  return rows.some(({ Id, record_type }) => record_type !== "attachment" && !staying.has(Id));
}
