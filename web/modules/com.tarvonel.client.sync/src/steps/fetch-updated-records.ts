/*
 * Lists, by object, the ids that the run's state holds as uploaded, leaves out those marked as
 * fetched, and downloads the rest as an incremental update.
 */
import { KLOR } from "#lib/utils";
import { SyncEvent } from "../syncevent.ts";

/** Downloads what the server has made of the records that this run has uploaded. */
export class SyncFetchUpdatedRecords extends SyncEvent {
  protected override async perform(): Promise<void> {
    const uploaded = (this._getState("DATA_PURGE.FETCH_IDS") ?? {}) as Record<string, string[]>;
    const fetched = (this._getState("TX_FETCH_RECORD_IDS") ?? {}) as Record<string, true>;
    // An object whose ids were all fetched stays in the list, with empty `values`.
    const requests = Object.entries(uploaded).map(([value, ids]) => ({
      value,
      values: ids.filter((id) => !fetched[id]),
    }));
    await this._commonSyncObjectRecords(requests, "update.incremental");
  }
}

KLOR.Package("com.tarvonel.client.sync.api").Class("SyncFetchUpdatedRecords", SyncFetchUpdatedRecords);
