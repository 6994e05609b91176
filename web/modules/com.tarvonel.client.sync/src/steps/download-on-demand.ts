import { KLOR } from "#lib/utils";
import { questionFor, readServerRecord, storeServerRecord } from "../server-questions/server-record.ts";
import { describeByPrefix } from "../sync-step/described-records.ts";
import { askServer } from "../sync-step/server-requests.ts";
import { SyncStep } from "../sync-step.ts";

declare module "../api.ts" {
  interface RunState {
    /** The one record that the run fetches. */
    recordId?: string;
  }
}

/** Fetches the one record that the run's state names. Other syncs don't bring it. */
export class SyncDownloadOnDemand extends SyncStep {
  protected override async perform(): Promise<void> {
    const recordId = this._getState("recordId");
    const describe = recordId && (await describeByPrefix(this, recordId.slice(0, 3)));
    if (!describe) return;
    const data = questionFor(recordId, describe.name);
    const reply = await askServer(this, { methodName: "DataSyncRequest", data });
    await storeServerRecord(this, readServerRecord(reply));
  }
}

KLOR.Package("com.tarvonel.client.sync.api").Class("SyncDownloadOnDemand", SyncDownloadOnDemand);
