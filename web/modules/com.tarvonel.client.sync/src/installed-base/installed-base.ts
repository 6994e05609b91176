/*
 * Downloads the sites, machines and records they refer to, and removes what the server reports as
 * deleted. The server's replies mostly carry ids: each page is turned into record requests, which
 * the inherited helper downloads before the next page is asked for. The initial and incremental
 * classes differ in the download action and in whether they send the last sync time. That time and
 * the settings come from the run's state, so the step that reads them has to run first.
 */
import { isTrue, KLOR } from "#lib/utils";
import { sql, sqlName } from "#lib/utils/sql";
import type { ValueMapEntry } from "../api.ts";
import { runExtension } from "../extensions/run-extension.ts";
import { readIds } from "../sync-step/described-records.ts";
import { runSql } from "../sync-step/device-requests.ts";
import type { DownloadAction, ObjectRequest } from "../sync-step/record-downloads.ts";
import { columnsOf } from "../sync-step/tables.ts";
import { type Entries, SyncGrvInitial } from "./sync-grv-initial.ts";

/**
 * The fields of an installed product for records that have to be downloaded with it. The last one refers to installed
 * products.
 */
const REFERENCES = ["Company", "Product", "Site", "Top_Level"];

/** Entries of a reply that don't name tables. */
const PLACES = ["CALL_BACK", "LAST_INDEX", "LEVEL", "GEARLENS_LAST_SYNC"];

/** Fetches the sites that the technician's work orders name. */
export class GrvFirstLevelLocationDataBase extends SyncGrvInitial {
  /**
   * perform reads this field, so a subclass changes the kind of download by overriding it alone.
   */
  protected readonly action: DownloadAction = "insert";

  protected override async perform(): Promise<void> {
    if (!this.getGrvSetting()) return;
    const site = KLOR.getCustomObjectName("Site");
    const orders = this.getGrvTableName(KLOR.getCustomObjectName("Service_Order"));
    if (!(await columnsOf(this, orders))[site]) return; // the technician may not see where an order is
    const values = await readIds(
      this,
      sql`SELECT DISTINCT ${sqlName(site)} AS Id FROM ${sqlName(orders)} WHERE ifnull(${sqlName(site)}, '') <> ''`,
    );
    await this._commonSyncObjectRecords([{ value: site, values }], this.action);
  }
}

export class GrvFirstLevelLocationDataInitial extends GrvFirstLevelLocationDataBase {}

export class GrvFirstLevelLocationDataIncremental extends GrvFirstLevelLocationDataBase {
  protected override readonly action = "update.incremental";
}

/** Fetches sites first, and then what is installed there. */
export class GrvDataSync extends SyncGrvInitial {
  /** Steps of other modules may add entries to the first request. */
  override trigger(more?: ValueMapEntry[] | null, action?: DownloadAction | null): void {
    // Any argument bypasses perform, and with it the check of the setting that subclasses make
    // there. Entries without an action are fetched as "insert".
    if (!more && !action) super.trigger();
    else this.__begin(() => this.__syncGrvData(action ?? "insert", more ?? []));
  }

  protected override async perform(): Promise<void> {
    await this.__syncGrvData("insert");
  }

  /**
   * Pages come in two rounds, and `since` goes only with the very first request. For example,
   * replies with CALL_BACK true are continued from their LEVEL and LAST_INDEX. The first one with
   * CALL_BACK set but not true, and LAST_INDEX "1", starts the second round. The next one like it
   * ends the paging and stores the server's time.
   */
  async __syncGrvData(action: DownloadAction, since: ValueMapEntry[] = []): Promise<void> {
    let arePlacesDone = false;
    await this.__askForPages("SYNC_GEARLENS_DATA", [{ key: "LAST_INDEX", value: "0" }, ...since], async (entries) => {
      await this._commonSyncObjectRecords(await this.#listedIn(entries), action);
      const { CALL_BACK: callBack, LAST_INDEX: index, LEVEL: level, GEARLENS_LAST_SYNC: time } = entries;
      // Entries that the reply lacks are dropped, so the next request holds no undefined ones.
      if (isTrue(callBack?.value)) return [level, index, callBack].flatMap((entry) => entry ?? []);
      // An empty CALL_BACK or another index ends the paging without storing a time.
      if (!callBack?.value || index?.value !== "1") return undefined;
      if (!arePlacesDone) {
        arePlacesDone = true;
        return [index];
      }
      // The time is set only after the records of both rounds have been requested. An earlier one
      // could make the next sync skip pages that this run never got.
      if (time?.value) this._setState("LastDataSyncTime", String(time.value));
      return undefined;
    });
  }

  /**
   * Turns a page into requests in a fixed order: sites, then the other records that the machines
   * refer to, then the machines themselves.
   */
  async #listedIn(entries: Entries): Promise<ObjectRequest[]> {
    const [site, product] = [KLOR.getCustomObjectName("Site"), KLOR.getCustomObjectName("Installed_Product")];
    const places = { value: site, values: entries[site]?.values ?? [] };
    const records = recordsIn(entries[product]);
    if (records.length === 0) return [places];
    const names = REFERENCES.map(KLOR.getCustomFieldName);
    // Only reference fields that are described on the device are returned, and the description
    // also tells which object each one refers to.
    const fields = await runSql<{ api_name: string; reference_to: string }>(
      this,
      sql`SELECT api_name, reference_to FROM SFObjectField
        WHERE object_api_name = ${product} AND api_name IN (${names})`,
    );
    // Empty references are left out, and an id that several machines share is requested once.
    const idsIn = (field: string) => [...new Set(records.flatMap((record) => record[field] || []))];
    const referred = fields.map(({ api_name, reference_to }) => ({ value: reference_to, values: idsIn(api_name) }));
    // Topmost machines are requested along with the listed ones, even if the page doesn't list
    // them. A record with Id P2 and topmost machine P1 gives [P1, P2]. The reference to the
    // product object itself is filtered out below, as its ids are already here.
    const own = [...new Set([...idsIn(names.at(-1)!), ...idsIn("Id")])];
    return [places, ...referred.filter(({ value }) => value !== product), { value: product, values: own }];
  }
}

export class GrvDataInitial extends GrvDataSync {
  protected override async perform(): Promise<void> {
    if (this.getGrvSetting()) await this.__syncGrvData("insert");
  }
}

export class GrvDataIncremental extends GrvDataSync {
  protected override async perform(): Promise<void> {
    const value = this.getGrvLastSyncTime();
    // Without a last sync time there is nothing to compare with, so no request is made.
    if (this.getGrvSetting() && value) {
      await this.__syncGrvData("update.incremental", [{ key: "GEARLENS_LAST_SYNC", value }]);
    }
  }
}

/** Deletes the records that others have deleted at the server. */
export class GrvDeletedGearlensData extends SyncGrvInitial {
  protected override async perform(): Promise<void> {
    const value = this.getGrvLastSyncTime();
    if (!this.getGrvSetting() || !value) return;
    const question = [
      { key: "LAST_INDEX", value: "0" },
      { key: "GEARLENS_LAST_SYNC", value },
    ];
    await this.__askForPages("GET_DELETE_GEARLENS_DATA", question, async (entries) => {
      // all of them are read before the first is deleted: a broken answer deletes nothing
      const gone = Object.entries(entries)
        .filter(([key]) => !PLACES.includes(key))
        .map(([table, entry]): [string, string[]] => [table, recordsIn(entry).map(({ Id }) => Id)]);
      // One table is finished before the next, in the order of the reply.
      for (const [table, ids] of gone) await this.__deleteGoneRecords(table, ids);
      const deleted = new Map(gone);
      const products = deleted.get(KLOR.getCustomObjectName("Installed_Product")) ?? [];
      if (products.length > 0) {
        this.__logger.info("Delete related attributes for the IB");
        // The records may be gone from the device by now, so the extension gets their ids.
        await runExtension(this, "PurgeIBRelatedRecords", { ibRecordIds: products, context: this });
      }
      if (deleted.get("Product2")?.length) {
        this.__logger.info("Delete related attributes for the product");
        await runExtension(this, "PurgeGrvTechnicalAttributeRelatedRecords", { syncEvent: this });
      }
      // Returning no entries ends the paging after this single reply.
      return undefined;
    });
  }
}

/** Reads the records in an entry. Fails if it can't, so that the next sync asks for them again. */
function recordsIn(entry?: ValueMapEntry): ({ Id: string } & Record<string, string>)[] {
  // A missing or empty value counts as an empty list, and only malformed text throws.
  return JSON.parse(String(entry?.value || "[]"));
}

const api = KLOR.Package("com.tarvonel.client.sync.api");
api.Class("GrvFirstLevelLocationDataBase", GrvFirstLevelLocationDataBase);
api.Class("GrvFirstLevelLocationDataInitial", GrvFirstLevelLocationDataInitial);
api.Class("GrvFirstLevelLocationDataIncremental", GrvFirstLevelLocationDataIncremental);
api.Class("GrvDataSync", GrvDataSync);
api.Class("GrvDataInitial", GrvDataInitial);
api.Class("GrvDataIncremental", GrvDataIncremental);
api.Class("GrvDeletedGearlensData", GrvDeletedGearlensData);
