import { KLOR, withFallback } from "#lib/utils";
import { getConsole } from "../utils/colleagues.ts";
import { type Changes, writeSyncRecords } from "../utils/sync-data/change-log.ts";

/**
 * Writes a change down for the next data sync. That one begins at once where the org wants it, unless there is nothing to
 * tell the server; but first the screen has its answer.
 */
export async function logChange(changes: Changes, concernsServer = true): Promise<void> {
  const synchronizer = concernsServer ? getConsole()?.getSyncImpl?.() : undefined;
  synchronizer?.onSaveStarted();
  await withFallback(writeSyncRecords(changes), () => {}); // the write has left a note for later
  KLOR.doLater(() => synchronizer?.onSaveCompleted());
}
