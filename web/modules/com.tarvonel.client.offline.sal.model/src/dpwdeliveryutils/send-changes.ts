import { getConsole, getSyncManager, translated } from "../utils/colleagues.ts";
import { isLocalId } from "../utils/sync-data/change.ts";
import { readRows } from "../utils/sync-data/logged-rows.ts";
import { allIdsOf, currentIdOf } from "../utils/sync-data/open-records.ts";
import { orNone } from "./or-none.ts";
import { failure } from "./step-failure.ts";

const NOT_SENT = "Your changes have not reached the server yet. Please try again after the next sync.";

/**
 * Takes to the org what was done with the record and its lines: a service there would bill an order as it was before. Fails if
 * that can't be done. What a successful sync leaves behind, such as a conflict, holds nobody up.
 */
export async function sendChanges(recordId: string): Promise<void> {
  const syncs = getSyncManager();
  if (syncs?.getIsRunning() && (await isWaiting(recordId))) await syncEnds();
  let isSent = true;
  if (await isWaiting(recordId)) {
    await getConsole()?.getSyncImpl?.()?.performSync("AGGRESSIVE");
    isSent = Boolean(syncs?.getIsRunning()) && (await syncEnds());
  }
  if (!isSent || isLocalId(currentIdOf(recordId))) throw failure(translated(NOT_SENT), "INFO");
}

/** Answers, when the sync that is running has stopped, whether it has done everything. */
export function syncEnds(): Promise<boolean> {
  const syncs = getSyncManager()!;
  let isCompleted = false;
  const complete = () => {
    isCompleted = true;
  };
  return new Promise((resolve) => {
    const stop = () => {
      syncs.unbind("SYNC_COMPLETED", complete);
      syncs.unbind("SYNC_STOPPED", stop);
      resolve(isCompleted);
    };
    syncs.bind("SYNC_COMPLETED", complete);
    syncs.bind("SYNC_STOPPED", stop);
  });
}

async function isWaiting(recordId: string): Promise<boolean> {
  const ids = allIdsOf(recordId);
  return (await orNone(readRows(ids, ids))).length > 0;
}
