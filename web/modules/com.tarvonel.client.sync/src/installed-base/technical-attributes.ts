import { isTrue, KLOR } from "#lib/utils";
import { sql, sqlName } from "#lib/utils/sql";
import type { ValueMapEntry } from "../api.ts";
import { takeCallbacks } from "../sync-step/callbacks.ts";
import { readIds } from "../sync-step/described-records.ts";
import { type DownloadAction, missingHere, type ObjectRequest } from "../sync-step/record-downloads.ts";
import { columnsOf } from "../sync-step/tables.ts";
import { SyncGrvInitial } from "./sync-grv-initial.ts";

declare module "../api.ts" {
  interface RunState {
    /** Ids of the topmost installed products. */
    GRV_LOCAL_TOP_LEVEL_IBS?: string[];
  }
}

/** Keys of a reply, and the object whose ids each of them lists. The same key with "_DELETED" lists deleted records. */
type Lists = readonly (readonly [key: string, object: string])[];

/** Downloads what can be measured at products, or what was measured. */
export abstract class GrvTechnicalAttributesInitial extends SyncGrvInitial {
  protected readonly actionMode: DownloadAction = "insert";
  protected abstract readonly eventName: string;
  protected abstract readonly __lists: Lists;

  /** Entries that every request of the exchange contains. */
  protected __constantEntries(): ValueMapEntry[] {
    return [];
  }

  protected override async perform(): Promise<void> {
    const [isEnabled, hasAttributes] = [this.getGrvSetting(), this.getTechAttrSetting()];
    const isIncremental = this.actionMode === "update.incremental";
    if (!isEnabled || !hasAttributes) {
      if (!isIncremental) this.__logger.error(`GRV setting: ${isEnabled}, technical attributes: ${hasAttributes}`);
      return;
    }
    const value = this.getGrvLastSyncTime();
    if (isIncremental && !value) return;
    const since = isIncremental ? [{ key: "GEARLENS_LAST_SYNC", value }] : [];
    await this.__askForPages(this.eventName, [...since, ...this.__constantEntries()], async (entries) => {
      const listedUnder = (suffix = "") =>
        this.__lists.flatMap(([key, object]) =>
          this.parseAndGetRecordIds(entries[key + suffix], KLOR.getCustomObjectName(object)),
        );
      await this.handleDeletedAttributeRecords(listedUnder("_DELETED"));
      await this._commonSyncObjectRecords(listedUnder(), this.actionMode);
      const { CALL_BACK: callBack } = entries;
      return callBack && isTrue(callBack.value) ? [callBack, ...this.__constantEntries()] : undefined;
    });
  }

  /** Turns an entry into requests for the records that it lists: one, or none. */
  parseAndGetRecordIds(entry: ValueMapEntry | undefined, objectName: string): ObjectRequest[] {
    return entry?.values?.length ? [{ value: objectName, values: entry.values }] : [];
  }

  async handleDeletedAttributeRecords(requests: readonly ObjectRequest[]): Promise<void> {
    for (const { value, values } of requests) await this.__deleteGoneRecords(value, values);
  }
}

export class GrvProductAttributeDataInitial extends GrvTechnicalAttributesInitial {
  protected override readonly eventName = "SYNC_GEARLENS_PRODUCT_ATTR";
  protected override readonly __lists: Lists = [
    ["ATTRIBUTE_TEMPLATE", "SM_Attributes_Template"],
    ["PRODUCT_ATTRIBUTE", "SM_Product_Attributes"],
  ];
}

export class GrvProductAttributeDataIncremental extends GrvProductAttributeDataInitial {
  protected override readonly actionMode = "update.incremental";
}

/** Notes the topmost installed products, for the steps that ask what was measured at them and their parts. */
export class SyncGrvGetLocalTopLevelIbs extends SyncGrvInitial {
  protected override async perform(): Promise<void> {
    if (this.getGrvSetting() && this.getTechAttrSetting())
      this._setState("GRV_LOCAL_TOP_LEVEL_IBS", await this.getTopLevelIbs());
  }

  async getTopLevelIbs(): Promise<string[]> {
    const table = this.getGrvTableName(KLOR.getCustomObjectName("Installed_Product"));
    const top = KLOR.getCustomFieldName("Top_Level");
    if (!(await columnsOf(this, table))[top]) return []; // the technician may not see the field
    return readIds(this, sql`SELECT Id FROM ${sqlName(table)} WHERE ifnull(${sqlName(top)}, '') = ''`);
  }
}

export class GrvIBAttributeDataInitial extends GrvTechnicalAttributesInitial {
  protected override readonly eventName = "SYNC_GEARLENS_IB_ATTR";
  protected override readonly __lists: Lists = [
    ["IB_ATTRIBUTE_HISTORY", "SM_IB_Attributes_History"],
    ["IB_ATTRIBUTE", "SM_IB_Attributes_Template_Instance"],
  ];

  protected override __constantEntries(): ValueMapEntry[] {
    return [{ key: "TOP_LEVEL_IB_IDS", values: this._getState("GRV_LOCAL_TOP_LEVEL_IBS") }];
  }
}

export class GrvIBAttributeDataInitialIncremental extends GrvIBAttributeDataInitial {
  protected override readonly actionMode = "update.incremental";
}

/**
 * Fetches what was measured at machines before they came to the device, because the server leaves that out when it is asked
 * for changes. Asks for everything about the machines that this run has brought, or that were fetched on demand, and downloads
 * what is missing.
 */
export class GrvIBAttributeDataOfNewIbs extends GrvIBAttributeDataInitial {
  protected override readonly actionMode = "insert.incremental";

  protected override async perform(): Promise<void> {
    const known = this._getState("GRV_LOCAL_TOP_LEVEL_IBS");
    if (!known?.length) return;
    const machines = sqlName(KLOR.getCustomObjectName("Installed_Product"));
    const top = sqlName(KLOR.getCustomObjectName("Top_Level"));
    const fetched = JSON.stringify(this._getState("TX_FETCH_RECORD_IDS") ?? {});
    const ids = await readIds(
      this,
      sql`SELECT DISTINCT coalesce(nullif(${top}, ''), Id) AS Id FROM ${machines}
        WHERE Id IN (SELECT key FROM json_each(${fetched}) UNION SELECT Id FROM ClientDataOnDemand)`,
    );
    this._setState("GRV_LOCAL_TOP_LEVEL_IBS", ids);
    if (ids.length > 0) await super.perform();
  }

  override async _commonSyncObjectRecords(lists: readonly ObjectRequest[], action: DownloadAction): Promise<string[]> {
    const missing = await Promise.all(lists.map((list) => missingHere(this, list)));
    return super._commonSyncObjectRecords(missing, action);
  }
}

takeCallbacks(SyncGrvGetLocalTopLevelIbs, ["getTopLevelIbs"]);

const api = KLOR.Package("com.tarvonel.client.sync.api");
api.Class("GrvTechnicalAttributesInitial", GrvTechnicalAttributesInitial);
api.Class("GrvProductAttributeDataInitial", GrvProductAttributeDataInitial);
api.Class("GrvProductAttributeDataIncremental", GrvProductAttributeDataIncremental);
api.Class("SyncGrvGetLocalTopLevelIbs", SyncGrvGetLocalTopLevelIbs);
api.Class("GrvIBAttributeDataInitial", GrvIBAttributeDataInitial);
api.Class("GrvIBAttributeDataInitialIncremental", GrvIBAttributeDataInitialIncremental);
api.Class("GrvIBAttributeDataOfNewIbs", GrvIBAttributeDataOfNewIbs);
