import { type Sql, sqlLiteral } from "#lib/utils/sql-literal";
import { caching } from "#modules/com.tarvonel.client.asterwell.offline.model/src/edits/own-cache";
import { groupsOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/groups";
import { execQuery } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import type { FieldValues } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import { UNSENT_IDS_OF_EXPLORER } from "../own-tables.ts";

/**
 * What the org may have since something was sent. The technician may go on typing before the answer arrives, or it gets lost: then the
 * org's version is neither what he had found nor what he has now.
 */

const SENT_VALUES = "SentValues.";

/** Each version of a record stands for itself: nobody knows which of them have arrived. */
export function notingSent(recordId: string, changedAt: string, values: FieldValues): Sql {
  return caching(`${SENT_VALUES}${recordId}.${changedAt}`, JSON.stringify(values));
}

/** The versions by record. */
export async function readSent(): Promise<Map<string, FieldValues[]>> {
  const query = `SELECT Key, Value FROM ClientCache WHERE Key LIKE '${SENT_VALUES}%'`;
  const rows = await execQuery<{ Key: string; Value: string }>({ query });
  const versions = groupsOf(rows, ({ Key }) => Key.split(".")[1]!);
  return new Map([...versions].map(([id, own]) => [id, own.map(({ Value }) => JSON.parse(Value))]));
}

export function renamingSent(localId: string, serverId: string): Sql {
  const [from, to] = [localId, serverId].map((id) => `${SENT_VALUES}${id}.`) as [string, string];
  // by its range a device with thousands of them finds these at once
  return `UPDATE OR REPLACE ClientCache SET Key = replace(Key, ${sqlLiteral(from)}, ${sqlLiteral(to)})
    WHERE Key BETWEEN ${sqlLiteral(from)} AND ${sqlLiteral(`${from}~`)}`;
}

export const forgetSent = `DELETE FROM ClientCache WHERE Key LIKE '${SENT_VALUES}%'
  AND NOT EXISTS (SELECT 1 FROM (${UNSENT_IDS_OF_EXPLORER}) AS unsent WHERE Key LIKE '${SENT_VALUES}' || unsent.Id || '%')`;
