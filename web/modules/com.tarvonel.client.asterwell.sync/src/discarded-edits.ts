import { withFallback } from "#lib/utils";
import { joined, sql, sqlName } from "#lib/utils/sql";
import { baseIn, type LoggedRecord } from "#modules/com.tarvonel.client.asterwell.offline.model/src/edits/own-log";
import {
  readFromFerrodesk,
  readWaitingInFerrodesk,
} from "#modules/com.tarvonel.client.asterwell.offline.model/src/ferrodesk";
import type { DataAccess } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice/laptop-requests";
import { updateOf } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice/other-application";
import { readOrRetry } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";

/**
 * The changes that undo all unsent edits in Ferrodesk, and unlock its records. Ferrodesk has received every edit and would keep
 * it, since its syncs don't fetch values that haven't changed in the org. Fields that Ferrodesk is about to send itself stay.
 * If the edits can't be read, nothing is undone, because a reset has to work even then.
 */
export async function readTakingBack(): Promise<DataAccess[]> {
  const logs = ["ClientSyncLog", "ClientSyncLogTransient"].map(
    (log) =>
      sql`SELECT Id, ObjectName, Fields FROM ${sqlName(log)} WHERE Operation = 'update' AND Fields NOT IN ('', '{}')`,
  );
  const edited = await withFallback(readOrRetry<LoggedRecord>({ query: joined(logs, " UNION ALL ") }), () => []);
  const waiting = await readWaitingInFerrodesk();
  const undoing = edited.map((entry) => {
    const own = Object.entries(baseIn(entry) ?? {}).filter(([name]) => !(name in (waiting.get(entry.Id)?.mine ?? {})));
    return updateOf(entry.ObjectName, { ...Object.fromEntries(own), Id: entry.Id });
  });
  const locked = await readFromFerrodesk("InstallBaseLock", ["Id"], "Id").catch(() => []);
  const recordIds = [...edited, ...locked].map(({ Id = "" }) => Id);
  return [...undoing.filter(({ fields }) => fields!.length > 0), { method: "CLEARLOCKS", recordIds }];
}
