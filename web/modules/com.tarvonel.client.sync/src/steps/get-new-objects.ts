import { KLOR } from "#lib/utils";
import { BEGINNING } from "../syncevent/sync-times.ts";
import { SyncGetDownloadCriteria } from "./get-download-criteria.ts";

/** Brings the records of objects that the technician may see from now on: data syncs only bring what changes. */
export class SyncGetNewObjects extends SyncGetDownloadCriteria {
  protected override async perform(): Promise<void> {
    const tables = Object.keys(this._tempTableCreated()).filter((table) => !this._isTableInDatabase(table));
    if (tables.length === 0) return;
    await this._setCache("LAST_SYNC_TIME_PRICE", BEGINNING); // prices may be worked out from them, too
    await this._syncGetDownloadCriteria({
      eventName: "DOWNLOAD_CREITERIA_SYNC",
      handler: (requests) =>
        this._commonSyncObjectRecords(
          requests.filter(({ value }) => tables.includes(value)),
          "insert",
        ),
    });
  }
}

KLOR.Package("com.tarvonel.client.sync.api").Class("SyncGetNewObjects", SyncGetNewObjects);
