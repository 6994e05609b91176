/**
 * Keeps the times from which the server has to report changes. A run notes the server's time. If it succeeds, the next run
 * asks for changes since then.
 */
import { DatetimeUtil } from "#lib/datetimeutils";
import { type Sql, sql } from "#lib/utils/sql";
import { Cache } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { caching } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/cache/table-cache";
import { storedType } from "../utils/sync-types.ts";
import { runSql } from "./device-requests.ts";
import type { SyncStep } from "./sync-step.ts";
import { copyOf, hasCopy } from "./tables.ts";

export type ChangeKind = "DELETE" | "INSERT" | "UPDATE" | "PRICE";

/** The keys, in the run's state and in the cache, of the times from which the next sync asks for changes. */
export const SERVER_TIMES = [
  "LAST_SYNC_TIME",
  "LAST_SYNC_TIME_DELETE",
  "LAST_SYNC_TIME_INSERT",
  "LAST_SYNC_TIME_UPDATE",
  "LAST_SYNC_TIME_PRICE", // some data syncs leave prices out
  "LastDataSyncTime",
] as const;

/** A request for changes since then brings everything. */
export const BEGINNING = "2000-01-01 00:00:00";

/** Keeps the first time that the server names in a run, and the latest for each kind of changes. */
export function noteServerTime(step: SyncStep, time: unknown, kind?: ChangeKind): void {
  if (!time) return;
  if (!step._getState("LAST_SYNC_TIME")) step._setState("LAST_SYNC_TIME", String(time));
  if (kind) step._setState(`LAST_SYNC_TIME_${kind}`, String(time));
}

/** The statements that store the times. */
export function keepingServerTimes(step: SyncStep): Sql[] {
  return SERVER_TIMES.flatMap((key) => {
    const time = step._getState(key);
    return time ? caching(key, time, lastingCache(step)) : [];
  });
}

/** The time from which this run asks for changes. */
export async function readLastSyncTime(step: SyncStep, kind?: ChangeKind): Promise<string | undefined> {
  const time = kind && (await readCache(step, `LAST_SYNC_TIME_${kind}`));
  return time || (await readCache(step, "LAST_SYNC_TIME")) || undefined;
}

/**
 * The device has everything that the server had at this time. The second pass of a data sync continues from the answer to the
 * first.
 */
export async function readTimeOfLastAnswer(step: SyncStep): Promise<string | undefined> {
  return step._getState("LAST_SYNC_TIME_UPDATE") ?? (await readLastSyncTime(step, "UPDATE"));
}

/** Stores when this run has ended, for the screens that show it. */
export async function noteEndOfRun(step: SyncStep): Promise<void> {
  const type = storedType(step.getSyncType());
  const now = DatetimeUtil.getCurrentDatetimeGMT(DatetimeUtil.getSaveFormat("datetime"));
  if (type) await Cache.writeToDBCache(`LAST_SYNC_TIME.${type}`, now);
}

export async function readCache(step: SyncStep, key: string): Promise<string | null> {
  const query = sql`SELECT value AS value FROM ClientCache WHERE key = ${key}`;
  const [row] = await runSql<{ value: string }>(step, query);
  return row?.value ?? null;
}

export async function writeCache(step: SyncStep, key: string, value: string, table?: string): Promise<void> {
  await runSql(step, caching(key, value, table));
}

/** Writes a value that has to outlast the run, even if the run replaces the cache. */
export function writeLastingCache(step: SyncStep, key: string, value: string): Promise<void> {
  return writeCache(step, key, value, lastingCache(step));
}

function lastingCache(step: SyncStep): string {
  return hasCopy(step, "ClientCache") ? copyOf("ClientCache") : "ClientCache";
}
