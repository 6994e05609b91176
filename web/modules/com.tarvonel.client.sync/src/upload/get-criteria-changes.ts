/** What others have done to the records that the org's criteria choose. */
import { KLOR } from "#lib/utils";
import { SyncGetDownloadCriteria } from "../steps/get-download-criteria.ts";
import type { ObjectRequest } from "../syncevent/record-downloads.ts";
import { SyncEvent } from "../syncevent.ts";
import { takeAway } from "./forget-records.ts";
import type { Responder } from "./sync-data-event.ts";

/** For runs that ask for them by themselves. */
export class SyncGetInsertDownloadCriteria extends SyncGetDownloadCriteria {
  protected override async perform(): Promise<void> {
    // The time of the last sync for inserts is read first and limits the question. Updates have a
    // time of their own.
    await this._syncGetDownloadCriteria({
      eventName: "GET_INSERT_DOWNLOAD_CRITERIA",
      lastSyncTime: await this._getLastSyncTime("INSERT"),
      handler: (requests) => this._commonSyncObjectRecords(requests, "insert.incremental"),
    });
  }
}

/**
 * Both ways end in `responseHandler`: `perform` asks the server itself, and a caller that already
 * has the answer can pass it in directly.
 */
export class SyncGetUpdateDownloadCriteria extends SyncGetDownloadCriteria implements Responder {
  protected override async perform(): Promise<void> {
    await this._syncGetDownloadCriteria({
      eventName: "GET_UPDATE_DOWNLOAD_CRITERIA",
      lastSyncTime: await this._getLastSyncTime("UPDATE"),
      handler: (requests) => this.responseHandler(requests),
    });
  }

  async responseHandler(content: unknown): Promise<void> {
    // The cast checks nothing, so the content must already be a list of requests by object.
    await this._commonSyncObjectRecords(content as ObjectRequest[], "update.incremental");
  }
}

/** Deletes what they no longer choose. */
export class SyncGetDeleteDownloadCriteria extends SyncEvent implements Responder {
  /**
   * Doesn't ask the server itself: this class adds no `perform`, only the handling of an answer.
   */
  async responseHandler(content: unknown): Promise<void> {
    // One object after another. If one fails, those after it aren't reached.
    for (const { value, values } of content as ObjectRequest[]) await takeAway(this, value, values);
  }
}

const api = KLOR.Package("com.tarvonel.client.sync.api");
// Loading the module is enough to register the classes under these names.
api.Class("SyncGetInsertDownloadCriteria", SyncGetInsertDownloadCriteria);
api.Class("SyncGetUpdateDownloadCriteria", SyncGetUpdateDownloadCriteria);
api.Class("SyncGetDeleteDownloadCriteria", SyncGetDeleteDownloadCriteria);
