/**
 * Changes that wait while a sync brings the org's records: theirs are left as they are. So the time of that sync says nothing
 * about what the technician knows of them, and the one before it goes on to count.
 */
import { execQuery } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import { UNSENT_IDS } from "../own-tables.ts";

const KNOWN_UNTIL = "KnownUntil.";
const ID = `substr(Key, ${KNOWN_UNTIL.length + 1})`;

/** Run before the new time of the last sync is written down. */
export const rememberLeftAlone = [
  `DELETE FROM ClientCache WHERE Key LIKE '${KNOWN_UNTIL}%' AND ${ID} NOT IN (${UNSENT_IDS})`,
  `INSERT OR IGNORE INTO ClientCache (Key, Value) SELECT '${KNOWN_UNTIL}' || unsent.Id, last.Value
    FROM (${UNSENT_IDS}) AS unsent JOIN ClientCache AS last ON last.Key = 'LastDataSyncTime'`,
];

/** By record. Not where the technician has been asked since, and prefers his own version. */
export async function readLeftAlone(): Promise<Map<string, string>> {
  const isDecided = "SELECT Id FROM ClientSyncConflict WHERE Type = 'conflict' AND Action = 'CLIENT_OVERRIDE'";
  const rows = await execQuery<{ Id: string; time: string }>({
    query: `SELECT ${ID} AS Id, Value AS time FROM ClientCache
      WHERE Key LIKE '${KNOWN_UNTIL}%' AND ${ID} NOT IN (${isDecided})`,
  });
  return new Map(rows.map(({ Id, time }) => [Id, time]));
}
