import { isTrue, KLOR } from "#lib/utils";
import { type Sql, sql, sqlName } from "#lib/utils/sql";
import type { ServerReply, SyncManager, ValueMapEntry } from "../api.ts";
import { takeDeletions } from "../download/take-deletions.ts";
import { runExtension } from "../extensions/run-extension.ts";
import { takeCallbacks } from "../sync-step/callbacks.ts";
import { runSql } from "../sync-step/device-requests.ts";
import { renewDescribe } from "../sync-step/object-describes.ts";
import type { DownloadAction } from "../sync-step/record-downloads.ts";
import { deleteRecords } from "../sync-step/record-writes.ts";
import { askServer } from "../sync-step/server-requests.ts";
import { BEGINNING, readCache, writeCache } from "../sync-step/sync-times.ts";
import { copyOf, ensureObjectCopy, hasCopy } from "../sync-step/tables.ts";
import { SyncStep } from "../sync-step.ts";

/** Whether the technician works with the installed base. */
export const GRV_SETTING = "GRLENS002_SET001";

declare module "../api.ts" {
  interface RunState {
    /** Whether the technician works with the installed base … */
    GRV_ENABLED_FOR_INITIAL_SYNC?: boolean;
    /** … and with its technical attributes. */
    GRV_TECH_ATTR_ENABLED_FOR_INITIAL_SYNC?: boolean;
    GRV_LAST_SYNC_TIME?: string;
    /** Objects of the installed base that the technician may see. */
    GRV_TABLES_DESCRIBED?: string[];
  }
}

/** The entries of a reply by their keys. */
export type Entries = Record<string, ValueMapEntry>;

/** Finds out whether the technician works with the installed base. Runs before the other steps in this folder. */
export class SyncGrvSettingsLocalDb extends SyncStep {
  protected override async perform(): Promise<void> {
    const [isEnabled, hasAttributes] = await this.#readOptions((table) =>
      hasCopy(this, table) ? copyOf(table) : table,
    );
    if (this.getSyncType() === "CONFIG") {
      const [wasEnabled, hadAttributes] = await this.#readOptions((table) => table);
      // the office has switched it on: the next data sync brings all of it, and not just what changes from now on
      const isNew = (isEnabled && !wasEnabled) || (hasAttributes && !hadAttributes);
      if (isNew) await writeCache(this, "LastDataSyncTime", BEGINNING);
    }
    this._setState("GRV_ENABLED_FOR_INITIAL_SYNC", isEnabled);
    this._setState("GRV_TECH_ATTR_ENABLED_FOR_INITIAL_SYNC", hasAttributes);
    this._setState("GRV_LAST_SYNC_TIME", (await readCache(this, "LastDataSyncTime")) ?? "");
  }

  /** Whether the technician works with the installed base, and with its technical attributes. */
  async #readOptions(nameOf: (table: string) => string): Promise<[boolean, boolean]> {
    const read = async (table: string, where: Sql) => {
      const query = sql`SELECT value AS value FROM ${sqlName(nameOf(table))} WHERE ${where}`;
      return (await runSql<{ value: string }>(this, query))[0]?.value;
    };
    const setting = await read("MobileDeviceSettings", sql`setting_id = ${GRV_SETTING}`);
    const configuration = await read("Configuration", sql`Type = 'user'`);
    return [isTrue(setting), isTrue(optionsIn(configuration)["isTechnicalAttributesEnabled"])];
  }
}

/** The base of the steps that bring the installed base: the customers' machines, their sites, and what was measured there. */
export class SyncGrvInitial extends SyncStep {
  grvActionType: DownloadAction = "insert";

  /** Steps of other modules may name objects that they want described. */
  override trigger(objectNames?: readonly unknown[] | null): void {
    if (!objectNames) super.trigger();
    else this.__begin(() => this.__describeObjects(objectNames as string[]));
  }

  getGrvSetting(): boolean {
    return Boolean(this._getState("GRV_ENABLED_FOR_INITIAL_SYNC"));
  }

  getTechAttrSetting(): boolean {
    return Boolean(this._getState("GRV_TECH_ATTR_ENABLED_FOR_INITIAL_SYNC"));
  }

  getGrvLastSyncTime(): string {
    return this._getState("GRV_LAST_SYNC_TIME") ?? "";
  }

  /** Extensions need it as their caller. */
  getSyncManagerRef(): SyncManager {
    return this.getSyncManager();
  }

  /** Makes the tables of these objects. A new configuration leaves their records where they are. */
  async __describeObjects(wanted: string[]): Promise<void> {
    if (wanted.length === 0) return this.__logger.error("No objects are named, nothing is described");
    const described = await Promise.all(
      wanted.map((name) => (this._isInitialSync() ? ensureObjectCopy(this, name) : renewDescribe(this, name))),
    );
    const tables = wanted.filter((_, place) => described[place]); // the technician may not see the others
    this._setState("GRV_TABLES_DESCRIBED", tables);
    await runExtension(this, "SFObjectFieldPopulateExtension", { tables, syncEvent: this });
  }

  /** The temporary table that this run fills, or else the live table. */
  getGrvTableName(table: string): string {
    return hasCopy(this, table) ? copyOf(table) : table;
  }

  async _initGrvHttpServiceRequest(methodName: string): Promise<ServerReply | null> {
    const uri = `/services/apexrest/${KLOR.OrgNamespace}/klor/rest/GearlensServiceIntf/${methodName}/9.0/`;
    return askServer(this, { uri, method: "POST", methodName });
  }

  /** For steps of other modules, which name records as in `{ Account: ids }`, or by a single id. */
  async _performTXFetch(
    lists: readonly Record<string, string | string[]>[],
    ...more: (DownloadAction | null)[]
  ): Promise<void> {
    const requests = lists.flatMap(Object.entries).map(([value, ids]) => ({ value, values: [ids].flat() }));
    await this._commonSyncObjectRecords(requests, more.find(Boolean) ?? this.grvActionType);
  }

  /** Deletes what others have deleted, unless the technician's unsent work needs it. */
  async __deleteGoneRecords(this: SyncStep, table: string, ids: string[]): Promise<void> {
    if (hasCopy(this, table)) await deleteRecords(this, copyOf(table), ids);
    else await takeDeletions(this, table, ids);
  }

  /**
   * Requests page after page until the server announces no more. `answer` stores a page, and returns the entries of the next
   * request.
   */
  async __askForPages(
    eventName: string,
    question: ValueMapEntry[],
    answer: (entries: Entries) => Promise<ValueMapEntry[] | undefined>,
  ): Promise<void> {
    for (let valueMap: ValueMapEntry[] | undefined = question; valueMap; ) {
      const reply: ServerReply | null = await askServer(this, {
        methodName: "DataSyncRequest",
        data: { eventType: "SYNC", eventName, value: this._getClientId(), valueMap },
      });
      if (reply?.message) this.__logger.error(reply.message);
      try {
        valueMap = await answer(Object.fromEntries((reply?.valueMap ?? []).map((entry) => [entry.key, entry])));
      } catch (error) {
        if (this.__isPurge()) throw error; // a purge would delete what couldn't be read
        this.__logger.error(`${eventName} cannot be read: ${error}`);
        this._setState("LastDataSyncTime", undefined); // the next sync asks for the same changes again
        return;
      }
    }
  }
}

function optionsIn(text?: string): Record<string, unknown> {
  const options = KLOR.toObject(text || undefined);
  return options && typeof options === "object" ? (options as Record<string, unknown>) : {};
}

takeCallbacks(SyncGrvInitial, ["_initGrvHttpServiceRequest", "_performTXFetch"]);

const api = KLOR.Package("com.tarvonel.client.sync.api");
api.Class("SyncGrvSettingsLocalDb", SyncGrvSettingsLocalDb);
api.Class("SyncGrvInitial", SyncGrvInitial);
