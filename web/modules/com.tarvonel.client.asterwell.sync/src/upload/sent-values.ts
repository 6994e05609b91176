import { type Sql, sql, sqlName } from "#lib/utils/sql";
import { caching, readCachedOfRecords } from "#modules/com.tarvonel.client.asterwell.offline.model/src/edits/own-cache";
import { groupsOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/groups";
import type { FieldValues } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import { UNSENT_IDS_OF_EXPLORER } from "../own-tables.ts";

/**
 * The values that were sent to the org. If the technician goes on typing before the answer arrives, or the answer gets lost,
 * the org's version is neither the one that they started from nor their current one, and yet it is their own.
 */

/** Each version of a record is stored separately, since nobody knows which of them have reached the org. */
export function notingSent(recordId: string, changedAt: string, values: FieldValues): Sql {
  return caching(`SentValues.${recordId}.${changedAt}`, JSON.stringify(values));
}

/**
 * Once the org has these values, what the technician has typed since counts as typed over them. Otherwise, a colleague's return
 * to the value from before would look like no change at all. With `isWhole`, fields that were not sent are empty at the org.
 */
export function basingOnSent(Id: string, values: FieldValues, { isWhole = false } = {}): Sql[] {
  const others = isWhole ? sql`''` : sql`value`;
  const sent = sql`json_extract(${JSON.stringify(values)}, '$."' || key || '"')`;
  const present = sql`json_group_object(key, coalesce(${sent}, ${others}))`;
  return ["ClientSyncLog", "ClientSyncLogTransient"].map(
    (log) => sql`UPDATE ${sqlName(log)} SET Fields = (SELECT ${present} FROM json_each(Fields))
      WHERE Id = ${Id} AND Fields LIKE '{_%}'`,
  );
}

/** Forgets earlier versions: the accepted one has replaced them, so if one of them comes back, it is somebody else's. */
export function forgettingEarlier(recordId: string, changedAt: string): Sql {
  const own = `SentValues.${recordId}.`;
  return sql`DELETE FROM ClientCache WHERE Key BETWEEN ${own} AND ${`${own}~`}
    AND Key <> ${own + changedAt}`;
}

/** The sent versions of each record. */
export async function readSent(): Promise<Map<string, FieldValues[]>> {
  const rows = await readCachedOfRecords("SentValues.");
  const versions = groupsOf(rows, ({ Key }) => Key.split(".")[1]!);
  return new Map([...versions].map(([id, own]) => [id, own.map(({ Value }) => JSON.parse(Value))]));
}

export function renamingSent(localId: string, serverId: string): Sql {
  const [from, to] = [localId, serverId].map((id) => `SentValues.${id}.`) as [string, string];
  // a range of keys lets the database use its index, even if there are thousands of entries
  return sql`UPDATE OR REPLACE ClientCache SET Key = replace(Key, ${from}, ${to})
    WHERE Key BETWEEN ${from} AND ${`${from}~`}`;
}

export const forgettingSent = sql`DELETE FROM ClientCache WHERE Key LIKE 'SentValues.%'
  AND NOT EXISTS (SELECT 1 FROM (${UNSENT_IDS_OF_EXPLORER}) AS unsent WHERE Key LIKE 'SentValues.' || unsent.Id || '%')`;
