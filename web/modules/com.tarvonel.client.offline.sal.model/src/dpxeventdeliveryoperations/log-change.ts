import { KLOR, withFallback } from "#lib/utils";
import { getConsole } from "../utils/colleagues.ts";
import { type Changes, writeSyncRecords } from "../utils/sync-data/change-log.ts";

/**
 * Logs a change for the next data sync. If the org wants changes to be uploaded at once, that sync starts as soon as
 * the screen has its answer, unless the change doesn't concern the server.
 */
export async function logChange(changes: Changes, concernsServer = true): Promise<void> {
  const synchronizer = concernsServer ? getConsole()?.getSyncImpl?.() : undefined;
  synchronizer?.onSaveStarted();
  // what can't be logged now will be logged later, since the write has left a note
  await withFallback(writeSyncRecords(changes), () => {});
  KLOR.doLater(() => synchronizer?.onSaveCompleted());
}
