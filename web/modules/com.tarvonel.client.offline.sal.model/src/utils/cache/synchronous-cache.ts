/** Small values that can be read without waiting: a copy of the table `SynchronousCache` in memory. */

import { AbstractExtension } from "#lib/api";
import type { Outcome } from "#lib/utils";
import { withFallback } from "#lib/utils";
import { sql } from "#lib/utils/sql";
import type { Row } from "../../tables.ts";
import { reportUnreadable } from "../meta-data/object-maps.ts";
import { execQuery, logger, runAsOne } from "../query.ts";
import { deleteFrom, insertInto } from "../statements.ts";

interface Entry {
  value: unknown;
  /** The value is JSON text. */
  isObject: boolean;
}

let caches = new Map<string, Map<string, Entry>>();

export function readFromSynchronousDBCache<Value>(name: string, key: string): Value | undefined {
  const cache = caches.get(name);
  if (!cache) logger().error(`MINOR ERROR: Sync Cache ${name} does not exist`);
  const entry = cache?.get(key);
  return (entry?.isObject ? JSON.parse(entry.value as string) : entry?.value) as Value | undefined;
}

/** Readers see the value at once. The table gets it a little later. */
export function writeToSynchronousDBCache(name: string, key: string, value: unknown): void {
  const isObject = typeof value === "object" && value !== null;
  const entry = { value: isObject ? JSON.stringify(value) : (value ?? ""), isObject };
  put(name, key, entry);
  runAsOne([
    deleteFrom("SynchronousCache", { cache_key: key, cache_name: name }),
    insertInto("SynchronousCache", {
      cache_key: key,
      cache_name: name,
      cache_value: String(entry.value),
      is_object: isObject ? 1 : 0,
    }),
  ]).fail((reason) => logger().error(reason));
}

/** Reads the whole table, if it exists. */
export function initializeSynchronousDbCache(): Outcome<void> {
  caches = new Map();
  const read = execQuery<Row<"SynchronousCache">>({ query: sql`SELECT * FROM SynchronousCache` }).then((rows) => {
    for (const { cache_name, cache_key, cache_value, is_object } of rows) {
      if (caches.get(cache_name)?.has(cache_key)) continue; // written since the table was read
      put(cache_name, cache_key, { value: cache_value, isObject: Number(is_object) !== 0 });
    }
  });
  return withFallback(read, (reason) => reportUnreadable("SynchronousCache", reason));
}

export class SynchronousDbExtension extends AbstractExtension {
  override perform(): Outcome<void> {
    return initializeSynchronousDbCache();
  }
}

function put(name: string, key: string, entry: Entry): void {
  const cache = caches.get(name) ?? new Map<string, Entry>();
  caches.set(name, cache.set(key, entry));
}
