import { KLOR } from "#lib/utils";
import { sql } from "#lib/utils/sql";
import type { Row } from "#modules/com.tarvonel.client.offline.sal.model/src/tables";
import { runSql } from "../sync-step/device-requests.ts";
import { SyncStep } from "../sync-step.ts";

declare module "../api.ts" {
  interface RunState {
    /** The objects of the records that the technician has locked in the explorer, by the records' ids. */
    IGNORE_OBJECTS?: Record<string, string>;
  }
}

/**
 * Has the downloads of this run leave out the records that the technician has locked in the explorer. A first sync leaves out
 * nothing: its tables begin empty.
 */
export class PopulateIgnoreList extends SyncStep {
  protected override async perform(): Promise<void> {
    const query = sql`SELECT * FROM InstallBaseLock`;
    const rows = this._isInitialSync() ? [] : await runSql<Row<"InstallBaseLock">>(this, query);
    this._setState("IGNORE_OBJECTS", Object.fromEntries(rows.map(({ Id, Object_Name }) => [Id, Object_Name])));
  }
}

KLOR.Package("com.tarvonel.client.sync.api").Class("PopulateIgnoreList", PopulateIgnoreList);
