/*
 * Clears the ids of depended-on records that this application's own tables hold out of the log,
 * and hands the remaining ones to the explorer. Notices of earlier waiting go first, so that those
 * made from the explorer's result at the end describe this run alone.
 */
import { KLOR } from "#lib/utils";
import { sql } from "#lib/utils/sql";
import { deleteFrom } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { AWAITS_EXPLORER } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/notices";
import { groupByObject, readRecords } from "../sync-step/described-records.ts";
import { runSql, trySql } from "../sync-step/device-requests.ts";
import { uploadInExplorer } from "../sync-step/user-info.ts";
import { SyncStep } from "../sync-step.ts";
import { forgetWaiting, tellOfUnsent } from "./awaited-records.ts";

/** Has the installed-base explorer upload those of its own records that this application's records refer to. */
export class InsertExternalLocalRecords extends SyncStep {
  protected override async perform(): Promise<void> {
    await forgetWaiting(this, AWAITS_EXPLORER);
    const query = sql`SELECT DISTINCT local_id FROM SyncDependentLog`;
    const ids = (await runSql<{ local_id: string }>(this, query)).map(({ local_id }) => local_id);
    const own = await this.#ownAmong(ids);
    // Rows about own records need no work by the explorer. The length is tested first, so no
    // deletion is built for an empty list.
    if (own.length > 0) await trySql(this, { query: deleteFrom("SyncDependentLog", { local_id: own }) });
    const foreign = ids.filter((id) => !own.includes(id));
    if (foreign.length > 0) await tellOfUnsent(this, foreign, await uploadInExplorer(this, foreign));
  }

  /** Finds the ids that belong to this application, since those of the explorer look alike. */
  async #ownAmong(ids: string[]): Promise<string[]> {
    // Each group holds an object's name in value and its ids in values. The reads start side by
    // side, and Promise.all waits for them below.
    const found = (await groupByObject(this, ids)).map(({ value, values }) => {
      return readRecords<{ Id: string }>(this, value, values, ["Id"]);
    });
    return (await Promise.all(found)).flat().map(({ Id }) => Id);
  }
}

KLOR.Package("com.tarvonel.client.sync.api").Class("InsertExternalLocalRecords", InsertExternalLocalRecords);
