import { KLOR } from "#lib/utils";
import { joined, sql } from "#lib/utils/sql";
import { batchesOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/batches";
import {
  answersField,
  notesInChecklists,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/fields/checklist-answers";
import { readingsField } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/fields/machine-readings";
import { queryLiteral } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query-literal";
import { WAITING_COUNTS } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/counted-fields";
import { BOTH_LOGS } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/logged-rows";
import { reviewDeletedWhileTyping } from "../download/take-deletions.ts";
import { toStoredTime } from "../sqlschema.ts";
import { groupByObject, readIds, readRecords, type SyncRecord } from "../sync-step/described-records.ts";
import { readTimeOfLastAnswer } from "../sync-step/sync-times.ts";
import { columnsOf } from "../sync-step/tables.ts";
import { DISPUTED } from "../sync-step/waiting-edits.ts";
import { SyncStep } from "../sync-step.ts";
import { queryServer } from "../utils/requests.ts";
import { readChangedLines, refreshWaitingHeaders } from "./completed-orders.ts";
import { findComputedLines } from "./only-computed.ts";
import { goesAgain } from "./turns.ts";

/** As many as fit into the address of a query. */
const IDS_PER_QUERY = 400;

type LastChange = Record<"Id" | "LastModifiedDate" | "LastModifiedById", string>;

/**
 * Fetches changes that the server doesn't report, before edits of the same records go up and overwrite them without a
 * question. The server objects to an edit only if others have changed the record since the last sync, because it assumes that
 * the device knows everything older. But it doesn't report changes to records that were fetched on demand, or that have gone
 * to a colleague. It also takes a record's last change for the technician's own if the org's code made it in their name, or if
 * the power failed before the device had fetched the result of its upload.
 */
export class SyncFetchUntoldChanges extends SyncStep {
  protected override async perform(): Promise<void> {
    await refreshWaitingHeaders(this);
    await reviewDeletedWhileTyping(this);
    const query = sql`SELECT Id FROM ${BOTH_LOGS} WHERE operation = 'update'
      EXCEPT SELECT Id FROM ClientSyncLog WHERE operation <> 'update'`;
    const ids = await readIds(this, query);
    // the org's own code may have changed an order in the second in which lines or files arrived, and another device may
    // have counted a visit
    const headers = (await readChangedLines(this)).map(({ header }) => header);
    const watched = new Set([...headers, ...(await readShared(this))]);
    const isWatched = (id: string) => watched.has(id) || Boolean(this._getState("FILES_LEFT_BEHIND"));
    for (const { value, values: own } of await groupByObject(this, ids)) {
      const answers = batchesOf(own, IDS_PER_QUERY).map((batch) => this.#untoldAmong(value, batch, isWatched));
      const values = (await Promise.all(answers)).flat();
      await this._commonSyncObjectRecords([{ value, values }], "update.incremental");
    }
  }

  /**
   * Asks only for the dates, since nearly all records are as the device knows them. If there is no answer, all count as
   * changed.
   */
  async #untoldAmong(objectName: string, ids: string[], isWatched: (id: string) => boolean): Promise<string[]> {
    const question = `SELECT Id, LastModifiedDate, LastModifiedById FROM ${objectName} WHERE Id IN (${ids.map(queryLiteral)})`;
    const answer = await queryServer<LastChange>(question).catch(() => undefined);
    if (!answer?.records) return ids;
    const lastSync = (await readTimeOfLastAnswer(this)) ?? "";
    const isDated = Boolean((await columnsOf(this, objectName))["CreatedDate"]);
    const columns = ["Id", "LastModifiedDate", ...(isDated ? ["CreatedDate"] : [])];
    const rows = await readRecords<SyncRecord>(this, objectName, ids, columns);
    const known = new Map(rows.map(({ Id, LastModifiedDate }) => [Id, LastModifiedDate]));
    // if the power failed right after a new record had got its id, it lacks the values that the server filled in
    const incomplete = new Set(rows.flatMap(({ Id, CreatedDate }) => (isDated && !CreatedDate ? Id : [])));
    // the server may have the values that the technician wants by now, and then they needn't be asked
    const disputed = new Set(await readIds(this, DISPUTED));
    // before a record is sent again, the device needs the server's latest version of it
    const turns = this._getState("TURNS") ?? {};
    // if the server objects to a change of these, the office's version counts
    const computed = new Set(await findComputedLines(this, ids));
    const user = this._getUserId();
    return answer.records.flatMap(({ Id, LastModifiedDate, LastModifiedById }) => {
      const time = String(toStoredTime(LastModifiedDate));
      const isNews = time !== known.get(Id);
      const isLate = time >= lastSync;
      const isForeign = isLate && LastModifiedById !== user;
      const isUntold = computed.has(Id) ? isNews && !isForeign : isNews || isForeign || (isLate && isWatched(Id));
      return isUntold || incomplete.has(Id) || disputed.has(Id) || goesAgain(turns[Id]) ? Id : [];
    });
  }
}

/**
 * Finds changed records with values that people share: all answers of a checklist are one value for the server, as are all
 * readings of a machine, and two people who each count one visit arrive at the same number. The server's value has to be
 * fetched before the technician's goes up, so that the upload contains both.
 */
export async function readShared(step: SyncStep): Promise<string[]> {
  const isShared = [answersField(), ...notesInChecklists(), readingsField()].map(
    (field) => sql`instr(new_values, ${field}) > 0`,
  );
  const query = sql`SELECT Id FROM ClientSyncLog WHERE operation = 'update' AND (${joined(isShared, " OR ")})`;
  return readIds(step, sql`${query} UNION ${WAITING_COUNTS}`);
}

KLOR.Package("com.tarvonel.client.sync.api").Class("SyncFetchUntoldChanges", SyncFetchUntoldChanges);
