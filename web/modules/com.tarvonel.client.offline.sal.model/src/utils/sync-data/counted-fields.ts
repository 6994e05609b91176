/**
 * What ends of processes have counted in records that wait for upload, such as the visits of an order. Others may count, too:
 * that is nothing to decide about, and no count may get lost.
 */
import { withoutNoise } from "#lib/utils";
import { sqlLiteral } from "#lib/utils/sql-literal";
import { readObjectFromDBCache, writeObjectToDBCache } from "../cache/table-cache.ts";
import { execQuery } from "../query.ts";
import type { Change } from "./change.ts";
import { UNSENT_IDS } from "./unsent-work.ts";

/** By field the values that it has had here, one after the other. */
export type Counts = Record<string, number[]>;

/** Begins the keys, which end with the record's id. */
export const COUNTED_FIELDS = "COUNTED_FIELDS.";

/** Where anything but a process has changed such a field in between, what was counted before says nothing any more. */
export async function noteCounts({ Id, ...change }: Change, fields: readonly string[]): Promise<void> {
  const [oldValues, newValues] = [change.oldValues ?? {}, change.newValues ?? {}];
  const counted = fields.filter((field) => field in oldValues && field in newValues);
  if (counted.length === 0) return;
  await forgetSentCounts();
  const counts = (await readObjectFromDBCache<Counts>(COUNTED_FIELDS + Id)) ?? {};
  for (const field of counted) {
    const [from, to] = [Number(oldValues[field] || 0), Number(newValues[field] || 0)];
    const earlier = counts[field]?.at(-1) === from ? counts[field] : [from];
    counts[field] = [...earlier, to];
  }
  await writeObjectToDBCache(COUNTED_FIELDS + Id, counts);
}

/** By record. */
export async function readCounts(): Promise<Map<string, Counts>> {
  const query = `SELECT key, value FROM ClientCache WHERE key LIKE '${COUNTED_FIELDS}%'`;
  const rows = await execQuery<{ key: string; value: string }>({ query });
  return new Map(rows.map(({ key, value }) => [key.slice(COUNTED_FIELDS.length), JSON.parse(value)]));
}

/** Selects the ids of known records whose counts wait for upload. */
export const WAITING_COUNTS = `SELECT log.Id FROM ClientSyncLog AS log JOIN ClientCache AS cache ON cache.key = '${COUNTED_FIELDS}' || log.Id
  WHERE operation = 'update' AND EXISTS (SELECT 1 FROM json_each(cache.value) AS count WHERE instr(new_values, count.key) > 0)`;

/** By how much processes have changed a value; nothing where somebody may have typed it. */
export function countedBetween(values: readonly number[] = [], from: unknown, to: unknown): number | undefined {
  const [first, last] = [values.indexOf(Number(from || 0)), values.lastIndexOf(Number(to || 0))];
  return first >= 0 && first < last ? values[last]! - values[first]! : undefined;
}

/** Once the server has another value, the count goes on from there. */
export function countFrom(recordId: string, field: string, earlier: readonly number[], now: number): string {
  const values = earlier.map((value) => withoutNoise(value + now - earlier.at(-1)!));
  return `UPDATE ClientCache SET value = json_set(value, ${sqlLiteral(`$."${field}"`)}, json('${JSON.stringify(values)}'))
    WHERE key = ${sqlLiteral(COUNTED_FIELDS + recordId)}`;
}

async function forgetSentCounts(): Promise<void> {
  await execQuery({
    query: `DELETE FROM ClientCache
      WHERE key LIKE '${COUNTED_FIELDS}%' AND substr(key, ${COUNTED_FIELDS.length + 1}) NOT IN (${UNSENT_IDS})`,
  });
}
