import { KLOR } from "#lib/utils";
import { SyncEvent } from "../syncevent.ts";

/** Lets the installed-base explorer upload the records of its own that records of this application refer to. */
export class InsertExternalLocalRecords extends SyncEvent {
  protected override async perform(): Promise<void> {
    const query = "SELECT local_id FROM SyncDependentLog";
    const rows = await this._initSQLServiceRequest<{ local_id: string }>({ query });
    if (rows.length > 0) await this.triggerExternalRequest(rows.map(({ local_id }) => local_id));
  }
}

KLOR.Package("com.tarvonel.client.sync.api").Class("InsertExternalLocalRecords", InsertExternalLocalRecords);
