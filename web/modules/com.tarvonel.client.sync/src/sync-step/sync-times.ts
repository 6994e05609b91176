import { DatetimeUtil } from "#lib/datetimeutils";
import { type Sql, sql } from "#lib/utils/sql";
import { Cache } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { caching } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/cache/table-cache";
import { storedType } from "../sync-manager/sync-types.ts";
import { StepObjectDescribes } from "./object-describes.ts";
import type { SyncStep } from "./sync-step.ts";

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

/**
 * Keeps the times from which the server has to report changes. A run notes the server's time. If it succeeds, the next run
 * asks for changes since then.
 */
export class StepSyncTimes extends StepObjectDescribes {
  /** Keeps the first time that the server names in a run, and the latest for each kind of changes. */
  _setLastSyncTime(time: unknown, kind?: ChangeKind): void {
    if (!time) return;
    if (!this._getState("LAST_SYNC_TIME")) this._setState("LAST_SYNC_TIME", String(time));
    if (kind) this._setState(`LAST_SYNC_TIME_${kind}`, String(time));
  }

  /** The statements that store the times. */
  _keepingServerTimes(): Sql[] {
    return SERVER_TIMES.flatMap((key) => {
      const time = this._getState(key);
      return time ? caching(key, time, this.#lastingCache()) : [];
    });
  }

  /** The time from which this run asks for changes. */
  async _getLastSyncTime(this: SyncStep, kind?: ChangeKind): Promise<string | undefined> {
    const time = kind && (await this._getCache(`LAST_SYNC_TIME_${kind}`));
    return time || (await this._getCache("LAST_SYNC_TIME")) || undefined;
  }

  /**
   * The device has everything that the server had at this time. The second pass of a data sync continues from the answer to the
   * first.
   */
  async _getTimeOfLastAnswer(this: SyncStep): Promise<string | undefined> {
    return this._getState("LAST_SYNC_TIME_UPDATE") ?? (await this._getLastSyncTime("UPDATE"));
  }

  /** Stores when this run has ended, for the screens that show it. */
  async _cacheLastSyncTime(): Promise<void> {
    const type = storedType(this.getSyncType());
    const now = DatetimeUtil.getCurrentDatetimeGMT(DatetimeUtil.getSaveFormat("datetime"));
    if (type) await Cache.writeToDBCache(`LAST_SYNC_TIME.${type}`, now);
  }

  async _getCache(this: SyncStep, key: string): Promise<string | null> {
    const query = sql`SELECT value AS value FROM ClientCache WHERE key = ${key}`;
    const [row] = await this._query<{ value: string }>(query);
    return row?.value ?? null;
  }

  async _setCache(key: string, value: string, table?: string): Promise<void> {
    await this._query(caching(key, value, table));
  }

  /** Writes a value that has to outlast the run, even if the run replaces the cache. */
  _setTempCache(key: string, value: string): Promise<void> {
    return this._setCache(key, value, this.#lastingCache());
  }

  #lastingCache(): string {
    return this._tempTableCreated("ClientCache") ? this._getTempTableName("ClientCache") : "ClientCache";
  }
}
