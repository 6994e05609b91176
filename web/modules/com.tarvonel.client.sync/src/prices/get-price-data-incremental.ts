import { KLOR } from "#lib/utils";
import { keepAllFromPurge, type ObjectRequest } from "../sync-step/record-downloads.ts";
import { BEGINNING, readLastSyncTime } from "../sync-step/sync-times.ts";
import { SyncGetPriceData } from "./get-price-data.ts";

declare module "../api.ts" {
  interface RunState {
    /** If set, the run downloads prices even if the org leaves them out of the syncs that follow a save. */
    BRINGS_PRICES?: true;
  }
}

/** Updates the records from which prices are worked out. */
export class SyncGetPriceDataIncremental extends SyncGetPriceData {
  override readonly _objectDescribeTable = "SFObjectDescribe";

  protected override async perform(): Promise<void> {
    if (!this.getSyncManager().isGetPriceEnabled()) return;
    const lastSyncTime = await readLastSyncTime(this, "PRICE");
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
   * Writes into the live tables, even if the time of the last sync is unknown: a temporary table would replace the live one,
   * and records that it lacks would be lost. Skips what this run has already fetched, since the server lists every changed work
   * order again.
   */
  override async _commonSyncObjectRecords(requests: readonly ObjectRequest[]): Promise<string[]> {
    keepAllFromPurge(this, requests);
    const fetched = this._getState("TX_FETCH_RECORD_IDS") ?? {};
    const missing = requests.map(({ value, values }) => ({ value, values: values.filter((id) => !fetched[id]) }));
    return super._commonSyncObjectRecords(missing, "update.incremental");
  }
}

/**
 * Does the same in the syncs that follow a save. The org may leave prices out of these, but not if the device still lacks some:
 * without its warranty, an order costs the customer too much.
 */
export class SyncGetPriceDataIncrementalAggressive extends SyncGetPriceDataIncremental {
  protected override async perform(): Promise<void> {
    const isWanted = this._getState("BRINGS_PRICES") || this.getSyncManager().isGetPriceEnabledDuringAggressiveSync();
    if (isWanted || (await readLastSyncTime(this, "PRICE")) === BEGINNING) await super.perform();
  }
}

const api = KLOR.Package("com.tarvonel.client.sync.api");
api.Class("SyncGetPriceDataIncremental", SyncGetPriceDataIncremental);
api.Class("SyncGetPriceDataIncrementalAggressive", SyncGetPriceDataIncrementalAggressive);
