import { KLOR } from "#lib/utils";
import { askServer } from "../sync-step/server-requests.ts";
import { readCache, writeLastingCache } from "../sync-step/sync-times.ts";
import { ensureCopy, hasCopy } from "../sync-step/tables.ts";
import { SyncStep } from "../sync-step.ts";
import { LOCATION_CONSENT } from "../synchronizer/sync-settings.ts";

const DOWNLOADING = ["IPAD012_TAG046", "Downloading records"] as const;
const UNWANTED = ["RecentItems", "SFQuestionBank", "SFQBResponseSet"];
const FAILED_IDS = "LAST_FAILED_REQUEST_IDS";

/** Empties tables that configuration syncs leave alone. The old rows stay until the run has succeeded. */
export class CleanUnwantedTableData extends SyncStep {
  protected override readonly __description = DOWNLOADING;

  protected override async perform(): Promise<void> {
    for (const table of UNWANTED) await ensureCopy(this, table);
    this.__logger.info(`CleanUnwantedTableData deleted data from  ${UNWANTED.length} tables`);
  }
}

/** Tells the server to forget the selections that it has kept for this run. */
export class SyncCleanUpSelect extends SyncStep {
  protected override readonly __description = DOWNLOADING;

  protected override async perform(): Promise<void> {
    if (!this._hasClientId()) return;
    const data = { eventType: "SYNC", eventName: "CLEAN_UP_SELECT", value: this._getClientId(), valueMap: [] };
    await askServer(this, { methodName: "DataSyncRequest", data, canFail: true, mayBeSilent: true });
  }
}

/** Copies the entries that must survive into the new cache table. */
export class SyncFailedRequestIds extends SyncStep {
  protected override async perform(): Promise<void> {
    if (!hasCopy(this, "ClientCache")) return;
    const failedIds = await readCache(this, FAILED_IDS);
    if (failedIds) await writeLastingCache(this, FAILED_IDS, failedIds);
    // on phones a missing answer counts as consent, so a technician who has refused to be located would be located again after
    // a reset
    const consent = await readCache(this, LOCATION_CONSENT);
    if (consent === "DONTALLOW") await writeLastingCache(this, LOCATION_CONSENT, consent);
  }
}

const api = KLOR.Package("com.tarvonel.client.sync.api");
api.Class("CleanUnwantedTableData", CleanUnwantedTableData);
api.Class("SyncCleanUpSelect", SyncCleanUpSelect);
api.Class("SyncFailedRequestIds", SyncFailedRequestIds);
