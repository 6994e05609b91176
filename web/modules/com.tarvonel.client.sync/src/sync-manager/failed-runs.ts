import type { Logger } from "#lib/services/logging";
import { Cache } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import type { SyncType } from "../api.ts";
import { storedType } from "../utils/sync-types.ts";

const TYPES = "LAST_FAILED_SYNC_TYPES";
const IDS = "LAST_FAILED_REQUEST_IDS";

/**
 * Remembers which runs have failed. The next run of the same type gets the id of the failed one, so that the server takes both
 * for one attempt. The server also learns the ids of all runs that have failed since the last success.
 */
export class FailedRuns {
  /** By type. All data syncs count as one type. */
  #idByType: Record<string, string> = {};
  #ids: string[] = [];
  #requestId?: string;

  constructor(private readonly logger: Logger) {}

  get ids(): string[] {
    return this.#ids;
  }

  async load(): Promise<void> {
    const [types, ids] = await Promise.all([Cache.readObjectFromDBCache(TYPES), Cache.readObjectFromDBCache(IDS)]);
    this.#idByType = types && typeof types === "object" ? (types as Record<string, string>) : {};
    this.#ids = Array.isArray(ids) ? ids : [];
  }

  /** Returns the id for a run of this type: that of a failed run, or else the current id, or else a new one. */
  requestIdFor(type?: SyncType, replace = false): string {
    const failed = this.#idByType[storedType(type) ?? ""];
    if (failed) this.#requestId = failed;
    else if (!this.#requestId || replace) this.#requestId = `Sync_${Date.now()}_${Math.floor(Math.random() * 1000)}`;
    return this.#requestId;
  }

  rememberType(type: SyncType): void {
    this.#idByType[storedType(type)!] = this.requestIdFor(type);
    this.logger.info(`Failed Sync Type List :${JSON.stringify(this.#idByType)}`);
    this.storeTypes();
  }

  forgetType(type: SyncType): void {
    delete this.#idByType[storedType(type)!];
    this.logger.info(`Deleting the Completed (Failed) Request: ${JSON.stringify(this.#idByType)}`);
    this.storeTypes();
  }

  storeTypes(): void {
    const types = JSON.stringify(this.#idByType);
    this.logger.info(`Saving Failed Sync Types As : ${types}`);
    Cache.writeToDBCache(TYPES, types);
  }

  rememberId(type: SyncType): void {
    this.#add(this.requestIdFor(type));
    this.logger.info(`Saving Failed request Ids As : ${JSON.stringify(this.#ids)}`);
    this.#storeIds();
  }

  /** Once a run has succeeded, the server has learnt the ids of the failed ones, and they can be forgotten. */
  finishRun(type: SyncType, hasFailed: boolean): void {
    if (hasFailed) this.#add(this.requestIdFor(type));
    else if (this.#ids.length === 0) return;
    else this.#ids = [];
    this.#storeIds();
  }

  #add(id: string): void {
    if (!this.#ids.includes(id)) this.#ids = [...this.#ids, id];
  }

  #storeIds(): void {
    Cache.writeToDBCache(IDS, JSON.stringify(this.#ids.length > 0 ? this.#ids : ""));
  }
}
