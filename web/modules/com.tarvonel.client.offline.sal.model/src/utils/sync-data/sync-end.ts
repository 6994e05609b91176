import { getSyncManager } from "../colleagues.ts";

/** Waits for the end of the running sync. Returns whether there was one that has completed. */
export async function syncEnds(): Promise<boolean> {
  const syncs = getSyncManager();
  if (!syncs?.getIsRunning()) return false;
  let isCompleted = false;
  const complete = () => {
    isCompleted = true;
  };
  syncs.bind("SYNC_COMPLETED", complete);
  await new Promise<void>((resolve) => {
    const stop = () => {
      syncs.unbind("SYNC_STOPPED", stop);
      resolve();
    };
    syncs.bind("SYNC_STOPPED", stop);
  });
  syncs.unbind("SYNC_COMPLETED", complete);
  return isCompleted;
}
