import { KLOR } from "#lib/utils";
import { SyncEvent } from "../syncevent.ts";

/** Lets the downloads of this run leave alone what the technician has locked in the installed-base explorer. */
export class PopulateIgnoreList extends SyncEvent {
  protected override async perform(): Promise<void> {
    const rows = await this._initSQLServiceRequest<{ Id: string }>({ query: "SELECT Id FROM InstallBaseLock" });
    this._setState("IGNORE_OBJECTS", Object.fromEntries(rows.map(({ Id }) => [Id, true])));
  }
}

KLOR.Package("com.tarvonel.client.sync.api").Class("PopulateIgnoreList", PopulateIgnoreList);
