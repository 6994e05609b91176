import { withFallback } from "#lib/utils";
import { joined, sql, sqlName } from "#lib/utils/sql";
import { baseIn, type LoggedRecord } from "#modules/com.tarvonel.client.asterwell.offline.model/src/edits/own-log";
import { updateOf } from "#modules/com.tarvonel.client.asterwell.offline.model/src/ferrodesk";
import type { Values } from "#modules/com.tarvonel.client.asterwell.offline.model/src/requests";
import type { DataAccess } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice/laptop-requests";
import { readOrRetry } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";

/**
 * The changes that undo all unsent edits in Ferrodesk. Ferrodesk has received every edit and would keep it, since its syncs
 * don't fetch values that haven't changed in the org. Empty if the edits can't be read, because a reset has to work even then.
 */
export async function readTakingBack(): Promise<DataAccess[]> {
  const logs = ["ClientSyncLog", "ClientSyncLogTransient"].map(
    (log) =>
      sql`SELECT Id, ObjectName, Fields FROM ${sqlName(log)} WHERE Operation = 'update' AND Fields NOT IN ('', '{}')`,
  );
  const edited = await withFallback(readOrRetry<LoggedRecord>({ query: joined(logs, " UNION ALL ") }), () => []);
  return edited.map((entry) => updateOf(entry.ObjectName, { ...(baseIn(entry) as Values), Id: entry.Id }));
}
