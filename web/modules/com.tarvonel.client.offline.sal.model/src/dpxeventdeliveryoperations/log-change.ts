import { KLOR, withFallback } from "#lib/utils";
import { getConsole } from "../utils/colleagues.ts";
import { type Changes, writeSyncRecords } from "../utils/sync-data/change-log.ts";

/**
 * Logs a change for the next data sync. Where the org wants it, that sync begins as soon as the screen has its answer,
 * unless there is nothing to tell the server.
 */
export async function logChange(changes: Changes, concernsServer = true): Promise<void> {
  const synchronizer = concernsServer ? getConsole()?.getSyncImpl?.() : undefined;
  synchronizer?.onSaveStarted();
  // what isn't logged now will be later, since the write has left a note
  await withFallback(writeSyncRecords(changes), () => {});
  KLOR.doLater(() => synchronizer?.onSaveCompleted());
}
