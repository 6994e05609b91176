import { KLOR, withFallback } from "#lib/utils";
import { getConsole } from "../utils/colleagues.ts";
import { type Changes, writeSyncRecords } from "../utils/sync-data/change-log.ts";

/** Writes a change down for the next data sync. That one begins at once where the org wants it, but the screen has its answer first. */
export async function logChange(changes: Changes): Promise<void> {
  const synchronizer = getConsole()?.getSyncImpl?.();
  synchronizer?.onSaveStarted();
  await withFallback(writeSyncRecords(changes), () => {}); // the write has left a note for later
  KLOR.doLater(() => synchronizer?.onSaveCompleted());
}
