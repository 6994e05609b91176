import { KLOR } from "#lib/utils";
import type { ObjectRequest } from "../sync-step/record-downloads.ts";
import { SyncGetPriceData } from "./get-price-data.ts";

declare module "../api.ts" {
  interface RunState {
    /** Also where the org does without prices in the short syncs. */
    BRINGS_PRICES?: true;
  }
}

/** Brings up to date what prices are worked out from. */
export class SyncGetPriceDataIncremental extends SyncGetPriceData {
  override readonly _objectDescribeTable = "SFObjectDescribe";

  protected override async perform(): Promise<void> {
    if (!this.getSyncManager().isGetPriceEnabled()) return;
    const lastSyncTime = await this._getLastSyncTime("PRICE");
    const priceLists = async () => {
      const activityTypes = await this._getWorkDetailActivityTypeValues();
      const pricebooks = await this._getPricebooksWithCurrencyCodes();
      await this._syncGetPriceCalcData({ lastIndex: 2, lastSyncTime, activityTypes, pricebooks });
    };
    await Promise.all([
      this._syncGetPriceCalcData({ lastIndex: 0, lastSyncTime }),
      this._syncGetPriceCalcData({ lastIndex: 1, lastSyncTime }),
      priceLists(),
    ]);
  }

  /**
   * Also where nobody knows when the last sync was: a copy of a table would replace all that it doesn't hold. The server names
   * every work order that has changed, most of which this run has brought already.
   */
  override _commonSyncObjectRecords(requests: readonly ObjectRequest[]): Promise<string[]> {
    this._commonSaveRecordIds(requests);
    const fetched = this._getState("TX_FETCH_RECORD_IDS") ?? {};
    const missing = requests.map(({ value, values }) => ({ value, values: values.filter((id) => !fetched[id]) }));
    return super._commonSyncObjectRecords(missing, "update.incremental");
  }
}

/** The same in the short syncs between, where an org may do without. */
export class SyncGetPriceDataIncrementalAggressive extends SyncGetPriceDataIncremental {
  protected override async perform(): Promise<void> {
    const isWanted = this._getState("BRINGS_PRICES") || this.getSyncManager().isGetPriceEnabledDuringAggressiveSync();
    if (isWanted) await super.perform();
  }
}

const api = KLOR.Package("com.tarvonel.client.sync.api");
api.Class("SyncGetPriceDataIncremental", SyncGetPriceDataIncremental);
api.Class("SyncGetPriceDataIncrementalAggressive", SyncGetPriceDataIncrementalAggressive);
