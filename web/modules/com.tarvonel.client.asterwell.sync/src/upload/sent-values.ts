import { type Sql, sqlLiteral } from "#lib/utils/sql-literal";
import { caching, readCachedOfRecords } from "#modules/com.tarvonel.client.asterwell.offline.model/src/edits/own-cache";
import { groupsOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/groups";
import type { FieldValues } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import { UNSENT_IDS_OF_EXPLORER } from "../own-tables.ts";

/**
 * What was sent to the org. The technician may go on typing before the answer arrives, or the answer gets lost: then the
 * org has a version that is neither the one he found nor the one he has now, and still his own.
 */

/** Each version of a record stands for itself: nobody knows which of them have arrived. */
export function notingSent(recordId: string, changedAt: string, values: FieldValues): Sql {
  return caching(`SentValues.${recordId}.${changedAt}`, JSON.stringify(values));
}

/** The versions by record. */
export async function readSent(): Promise<Map<string, FieldValues[]>> {
  const rows = await readCachedOfRecords("SentValues.");
  const versions = groupsOf(rows, ({ Key }) => Key.split(".")[1]!);
  return new Map([...versions].map(([id, own]) => [id, own.map(({ Value }) => JSON.parse(Value))]));
}

export function renamingSent(localId: string, serverId: string): Sql {
  const [from, to] = [localId, serverId].map((id) => `SentValues.${id}.`) as [string, string];
  // by its range a device with thousands of them finds these at once
  return `UPDATE OR REPLACE ClientCache SET Key = replace(Key, ${sqlLiteral(from)}, ${sqlLiteral(to)})
    WHERE Key BETWEEN ${sqlLiteral(from)} AND ${sqlLiteral(`${from}~`)}`;
}

export const forgettingSent = `DELETE FROM ClientCache WHERE Key LIKE 'SentValues.%'
  AND NOT EXISTS (SELECT 1 FROM (${UNSENT_IDS_OF_EXPLORER}) AS unsent WHERE Key LIKE 'SentValues.' || unsent.Id || '%')`;
