import { KLOR } from "#lib/utils";
import { fetchNextTime, readLeftOut, storeLeftOut } from "../sync-step/left-out-records.ts";
import { SyncStep } from "../sync-step.ts";
import { findUntoldClosedFields } from "../upload/taken-changes.ts";
import { findDeletedUploads, findUntoldDeletions } from "./untold-deletions.ts";

/**
 * Downloads the records that this run has uploaded, as the server's own code has completed them. Also downloads those that
 * earlier runs have left out, since the server doesn't report their changes again.
 */
export class SyncFetchUpdatedRecords extends SyncStep {
  protected override async perform(): Promise<void> {
    const uploaded = this._getState("DATA_PURGE.FETCH_IDS") ?? {};
    const fetched = this._getState("TX_FETCH_RECORD_IDS") ?? {};
    const locked = this._getState("IGNORE_OBJECTS") ?? {};
    const freed = Object.keys(await readLeftOut(this)).filter((id) => !locked[id]);
    const ids = new Set([...Object.values(uploaded).flat(), ...freed]);
    const requests = await this._byObject([...ids].filter((id) => !fetched[id]));
    try {
      await this._commonSyncObjectRecords(requests, "update.incremental");
      await findDeletedUploads(this, requests);
      await findUntoldDeletions(this);
      await findUntoldClosedFields(this);
      await storeLeftOut(this, locked);
    } finally {
      if (this._getState("FAILED")) await fetchNextTime(this, requests);
    }
  }
}

KLOR.Package("com.tarvonel.client.sync.api").Class("SyncFetchUpdatedRecords", SyncFetchUpdatedRecords);
