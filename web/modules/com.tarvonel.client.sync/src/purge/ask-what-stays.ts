/**
 * Steps that ask the server which records the technician should still have. They ask as the first sync does, but download
 * nothing: the purge keeps the records that the server names.
 */
import { isTrue } from "#lib/utils";
import { SyncGetAdvDownloadCriteria } from "../download/get-advanced-criteria.ts";
import { SyncGetDownloadCriteria } from "../download/get-download-criteria.ts";
import { SyncGetEvents } from "../download/get-events.ts";
import { GrvDataSync } from "../installed-base/installed-base.ts";
import { GRV_SETTING } from "../installed-base/sync-grv-initial.ts";
import { SyncGetPriceData } from "../prices/get-price-data.ts";
import { declareSteps } from "../sync-step/declare-steps.ts";
import { keepAllFromPurge, type ObjectRequest } from "../sync-step/record-downloads.ts";
import { readStoredValues } from "../synchronizer/sync-settings.ts";

const DESCRIPTION = "Determining Purge Records";

export class SyncGetEventsPurge extends SyncGetEvents {
  override getDescription(): string {
    return DESCRIPTION;
  }

  protected override async perform(): Promise<void> {
    // The reply is turned into lists of ids per object, which are marked as staying and not
    // fetched.
    keepAllFromPurge(this, this._resultToObjectReqs(await this._syncGetEvents({ eventName: "EVENT_SYNC" })));
  }
}

export class SyncGetDownloadCriteriaPurge extends SyncGetDownloadCriteria {
  override getDescription(): string {
    return DESCRIPTION;
  }

  protected override async perform(): Promise<void> {
    await this._syncGetDownloadCriteria({
      eventName: "DOWNLOAD_CREITERIA_SYNC",
      // Takes the place of a download: each list of ids that the server names is only marked.
      handler: async (requests) => keepAllFromPurge(this, requests),
    });
  }
}

export class SyncGetAdvDownloadCriteriaPurge extends SyncGetAdvDownloadCriteria {
  override getDescription(): string {
    return DESCRIPTION;
  }

  protected override async perform(): Promise<void> {
    const keep = async (requests: ObjectRequest[]) => keepAllFromPurge(this, requests);
    // Records that the server lists as new or as changed both have to stay. Lists of deleted
    // records are ignored, so they neither protect a record nor remove one here.
    await this._syncGetAdvDownloadCriteria({ insertHandler: keep, updateHandler: keep, deleteHandler: async () => {} });
  }
}

export class SyncGetPriceDataPurge extends SyncGetPriceData {
  override getDescription(): string {
    return DESCRIPTION;
  }

  /**
   * Reads the kinds of work from the live table. Without this, the inherited lookup would want a
   * temporary copy and, finding none, would send an empty LABOR list in the third pass.
   */
  override readonly _objectDescribeTable = "SFObjectDescribe";

  /**
   * The inherited paging calls this for each reply of all three passes, follow-ups included, so
   * the ids of a long answer are marked part by part. The empty result says that nothing was
   * downloaded.
   */
  override async _commonSyncObjectRecords(requests: readonly ObjectRequest[]): Promise<string[]> {
    keepAllFromPurge(this, requests);
    return [];
  }
}

/** Machines hardly ever change, and few of them are on a work order, so only the explorer's requests name them all. */
export class GrvDataPurge extends GrvDataSync {
  override getDescription(): string {
    return DESCRIPTION;
  }

  protected override async perform(): Promise<void> {
    // The setting is read from the values stored on the device. Unless it is true, this step asks
    // nothing and marks no machines.
    const settings = await readStoredValues("MobileDeviceSettings", "setting_id", [GRV_SETTING]);
    if (isTrue(settings[GRV_SETTING])) await this.__syncGrvData("insert");
  }

  override async _commonSyncObjectRecords(lists: readonly ObjectRequest[]): Promise<string[]> {
    // Objects for which the reply lists no ids are dropped, so only lists with at least one id are
    // marked.
    const named = lists.filter(({ values }) => values.length > 0);
    keepAllFromPurge(this, named);
    return [];
  }
}

declareSteps("syncdatapurgeapi", {
  SyncGetEventsPurge,
  SyncGetDownloadCriteriaPurge,
  SyncGetAdvDownloadCriteriaPurge,
  SyncGetPriceDataPurge,
  GrvDataPurge,
});
