/*
 * Asks for the criteria's changes since the last update sync and downloads the records as
 * "update.incremental". The answer runs through `responseHandler`, whether this step has asked for
 * it or a caller hands it in.
 */
import { KLOR } from "#lib/utils";
import { SyncGetDownloadCriteria } from "../steps/get-download-criteria.ts";
import type { ObjectRequest } from "../syncevent/record-downloads.ts";
import type { Responder } from "./sync-data-event.ts";

/** Fetches what has changed on the server among the records that the download criteria select. */
export class SyncGetUpdateDownloadCriteria extends SyncGetDownloadCriteria implements Responder {
  protected override async perform(): Promise<void> {
    await this._syncGetDownloadCriteria({
      eventName: "GET_UPDATE_DOWNLOAD_CRITERIA",
      lastSyncTime: await this._getLastSyncTime("UPDATE"),
      handler: (requests) => this.responseHandler(requests),
    });
  }

  async responseHandler(content: unknown): Promise<void> {
    // The content isn't checked here, it has to be a list of requests by object.
    await this._commonSyncObjectRecords(content as ObjectRequest[], "update.incremental");
  }
}

KLOR.Package("com.tarvonel.client.sync.api").Class("SyncGetUpdateDownloadCriteria", SyncGetUpdateDownloadCriteria);
