import { KLOR } from "#lib/utils";
import type { ServerReply, ValueMapEntry } from "../api.ts";
import type { DownloadAction, ObjectRequest } from "../syncevent/record-downloads.ts";
import { SyncEvent } from "../syncevent.ts";
import { takeDeletions } from "../upload/forget-records.ts";

const ENABLED = "GRV_ENABLED_FOR_INITIAL_SYNC";
const HAS_ATTRIBUTES = "GRV_TECH_ATTR_ENABLED_FOR_INITIAL_SYNC";
const LAST_SYNC = "GRV_LAST_SYNC_TIME";

/** What a reply says, by the key of each entry. */
export type Entries = Record<string, ValueMapEntry>;

/** Finds out, before all others of the family, whether the technician works with the installed base. */
export class SyncGrvSettingsLocalDb extends SyncEvent {
  protected override async perform(): Promise<void> {
    const [setting] = await this.#rows("MobileDeviceSettings", "setting_id = 'GRLENS002_SET001'");
    const [configuration] = await this.#rows("Configuration", "Type = 'user'");
    this._setState(ENABLED, isTrue(setting?.value));
    this._setState(HAS_ATTRIBUTES, isTrue(optionsIn(configuration?.value)["isTechnicalAttributesEnabled"]));
    this._setState(LAST_SYNC, (await this._getCache("LastDataSyncTime")) ?? "");
  }

  /** From the copy that this run fills, where there is one. */
  #rows(table: string, where: string): PromiseLike<{ value: string }[]> {
    const name = this._tempTableCreated(table) ? this._getTempTableName(table) : table;
    return this._initSQLServiceRequest<{ value: string }>({
      query: `SELECT value AS value FROM ${name} WHERE ${where}`,
    });
  }
}

/** The base of the steps that bring the installed base: what customers have, where it stands and what was measured there. */
export class SyncGrvInitial extends SyncEvent {
  getGrvSetting(): boolean {
    return Boolean(this._getState(ENABLED));
  }

  getTechAttrSetting(): boolean {
    return Boolean(this._getState(HAS_ATTRIBUTES));
  }

  getGrvLastSyncTime(): string {
    return String(this._getState(LAST_SYNC) ?? "");
  }

  /** The copy that this run fills, or the live table. */
  getGrvTableName(table: string): string {
    return this._tempTableCreated(table) ? this._getTempTableName(table) : table;
  }

  async _initGrvHttpServiceRequest(methodName: string): Promise<ServerReply | null> {
    const uri = `/services/apexrest/${KLOR.OrgNamespace}/klor/rest/GearlensServiceIntf/${methodName}/9.0/`;
    return this._initHTTPServiceRequest({ uri, method: "POST", methodName });
  }

  async _performTXFetch(lists: readonly ObjectRequest[], action: DownloadAction): Promise<void> {
    const wanted = lists.filter(({ values }) => values.length > 0);
    if (wanted.length > 0) await this._commonSyncObjectRecords(wanted, action);
  }

  /** Deletes what others have deleted, unless the technician has something unsent for it. */
  async _deleteGoneRecords(this: SyncEvent, table: string, ids: string[]): Promise<void> {
    if (this._tempTableCreated(table)) await this._deleteRecord(this._getTempTableName(table), ids);
    else await takeDeletions(this, table, ids);
  }

  /** Asks until the answer announces nothing more. `answer` stores a page and says how the next question goes on. */
  async _askForPages(
    eventName: string,
    question: ValueMapEntry[],
    answer: (entries: Entries) => Promise<ValueMapEntry[] | undefined>,
  ): Promise<void> {
    for (let valueMap: ValueMapEntry[] | undefined = question; valueMap; ) {
      const reply: ServerReply | null = await this._initHTTPServiceRequest({
        methodName: "DataSyncRequest",
        data: { eventType: "SYNC", eventName, value: this._getClientId(), valueMap },
      });
      if (reply?.message) this.__logger.error(reply.message);
      try {
        valueMap = await answer(Object.fromEntries((reply?.valueMap ?? []).map((entry) => [entry.key, entry])));
      } catch (error) {
        this.__logger.error(`${eventName} cannot be read: ${error}`);
        return;
      }
    }
  }
}

function isTrue(value: unknown): boolean {
  return value === true || value === "true" || value === "True";
}

function optionsIn(text?: string): Record<string, unknown> {
  const options = KLOR.toObject(text || undefined);
  return options && typeof options === "object" ? (options as Record<string, unknown>) : {};
}

const api = KLOR.Package("com.tarvonel.client.sync.api");
api.Class("SyncGrvSettingsLocalDb", SyncGrvSettingsLocalDb);
api.Class("SyncGrvInitial", SyncGrvInitial);
