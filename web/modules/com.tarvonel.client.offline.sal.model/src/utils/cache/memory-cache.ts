import { FieldSet } from "#modules/com.tarvonel.client.data/src/impl";
import { logger } from "../query.ts";

interface MemoryCache {
  limit: number;
  /** In the order of use: the entry that was used last is at the end. */
  entries: Map<string, Entry>;
}

interface Entry {
  /** Lists and maps are held as JSON text, so that nobody changes them by accident. */
  value: unknown;
  isObject: boolean;
  /** The parsed text, for readers that promise not to change it. */
  read?: unknown;
}

const caches = new Map<string, MemoryCache>();

/** Makes a cache of at most `limit` entries, unless one of that name exists. */
export function registerJSCache(name: string, limit: number): void {
  if (!caches.has(name)) caches.set(name, { limit, entries: new Map() });
}

/** Every reader of a list or a map gets a copy. */
export function readFromJSCache<Value>(name: string, key: string): Value | undefined {
  const entry = use(name, key);
  return (entry?.isObject ? JSON.parse(entry.value as string) : entry?.value) as Value | undefined;
}

/** Like `readFromJSCache`, but everybody gets the same object and must leave it as it is. */
export function shareFromJSCache<Value>(name: string, key: string): Readonly<Value> | undefined {
  const entry = use(name, key);
  if (!entry?.isObject) return entry?.value as Value | undefined;
  entry.read ??= JSON.parse(entry.value as string);
  return entry.read as Value;
}

export function writeToJSCache(name: string, key: string, value: unknown): void {
  const cache = find(name);
  if (!cache) return;
  const isObject = typeof value === "object" && value !== null;
  cache.entries.delete(key);
  cache.entries.set(key, { value: isObject ? JSON.stringify(value) : value, isObject });
  for (const oldest of cache.entries.keys()) {
    if (cache.entries.size <= cache.limit) break;
    cache.entries.delete(oldest);
  }
}

export function removeFromJSCache(name: string, key: string): void {
  find(name)?.entries.delete(key);
}

export function resetAllJSCaches(): void {
  for (const { entries } of caches.values()) entries.clear();
}

/** After a new configuration, nothing of the old one may be read any more: records built from it would lose new fields. */
export function forgetConfiguration(): void {
  resetAllJSCaches();
  for (const table of Object.keys(FieldSet.fieldSets)) delete FieldSet.fieldSets[table];
}

function use(name: string, key: string): Entry | undefined {
  const cache = find(name);
  const entry = cache?.entries.get(key);
  if (!cache || !entry) return undefined;
  cache.entries.delete(key);
  cache.entries.set(key, entry);
  return entry;
}

function find(name: string): MemoryCache | undefined {
  const cache = caches.get(name);
  if (!cache) logger().error(`ERROR: Cache ${name} not found`);
  return cache;
}
