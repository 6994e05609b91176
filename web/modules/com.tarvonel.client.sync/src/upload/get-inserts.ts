/** The server's new records, for runs that ask for them by themselves. */
import { KLOR } from "#lib/utils";
import { SyncGetDownloadCriteria } from "../steps/get-download-criteria.ts";
import { SyncGetEvents } from "../steps/get-events.ts";

/**
 * Asks for changes of the kind "INSERT", turns the answer into requests by object and downloads
 * those records.
 */
export class SyncGetInsertEvents extends SyncGetEvents {
  protected override async perform(): Promise<void> {
    const changes = await this._syncGetChanges("INSERT");
    await this._commonSyncObjectRecords(this._resultToObjectReqs(changes), "insert.incremental");
  }
}

export class SyncGetInsertDownloadCriteria extends SyncGetDownloadCriteria {
  protected override async perform(): Promise<void> {
    // The criteria are asked with the same kind of time, that of the last insert sync, and their
    // requests take the same "insert.incremental" download as the events above.
    await this._syncGetDownloadCriteria({
      eventName: "GET_INSERT_DOWNLOAD_CRITERIA",
      lastSyncTime: await this._getLastSyncTime("INSERT"),
      handler: (requests) => this._commonSyncObjectRecords(requests, "insert.incremental"),
    });
  }
}

const api = KLOR.Package("com.tarvonel.client.sync.api");
api.Class("SyncGetInsertEvents", SyncGetInsertEvents);
api.Class("SyncGetInsertDownloadCriteria", SyncGetInsertDownloadCriteria);
