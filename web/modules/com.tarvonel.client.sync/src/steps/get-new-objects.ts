import { KLOR } from "#lib/utils";
import type { ObjectRequest } from "../syncevent/record-downloads.ts";
import { BEGINNING } from "../syncevent/sync-times.ts";
import { fetchNextTime } from "./fetch-updated-records.ts";
import { SyncGetDownloadCriteria } from "./get-download-criteria.ts";

/** Brings the records of objects that the technician may see from now on: data syncs only bring what changes. */
export class SyncGetNewObjects extends SyncGetDownloadCriteria {
  protected override async perform(): Promise<void> {
    const tables = Object.keys(this._tempTableCreated()).filter((table) => !this._isTableInDatabase(table));
    const seenAgain = await this.#objectsSeenAgain();
    if (tables.length + seenAgain.length === 0) return;
    await this._setCache("LAST_SYNC_TIME_PRICE", BEGINNING); // prices may be worked out from them, too
    const missed: ObjectRequest[] = [];
    await this._syncGetDownloadCriteria({
      eventName: "DOWNLOAD_CREITERIA_SYNC",
      handler: (requests) => {
        missed.push(...requests.filter(({ value }) => seenAgain.includes(value)));
        return this._commonSyncObjectRecords(
          requests.filter(({ value }) => tables.includes(value)),
          "insert",
        );
      },
    });
    await fetchNextTime(this, missed);
  }

  /** Objects that were hidden from the technician for a while. Their records are still here, as they were before that. */
  async #objectsSeenAgain(): Promise<string[]> {
    if (!this._tempTableCreated("SFObjectDescribe")) return [];
    const query = `SELECT object_name FROM ${this._getTempTableName("SFObjectDescribe")}
      WHERE object_name NOT IN (SELECT object_name FROM SFObjectDescribe)`;
    const rows = await this._initSQLServiceRequest<{ object_name: string }>({ query });
    return rows.map(({ object_name }) => object_name).filter((table) => this._isTableInDatabase(table));
  }
}

KLOR.Package("com.tarvonel.client.sync.api").Class("SyncGetNewObjects", SyncGetNewObjects);
