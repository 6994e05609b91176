import { KLOR } from "#lib/utils";
import { sqlLiteral } from "#lib/utils/sql-literal";
import { batchesOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/batches";
import {
  answersField,
  notesInChecklists,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/fields/checklist-answers";
import { readingsField } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/fields/machine-readings";
import { queryLiteral } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query-literal";
import { WAITING_COUNTS } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/counted-fields";
import { BOTH_LOGS } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/logged-rows";
import { toStoredTime } from "../sqlschema.ts";
import type { SyncRecord } from "../sync-step/described-records.ts";
import { DISPUTED } from "../sync-step/waiting-edits.ts";
import { SyncStep } from "../sync-step.ts";
import { queryServer } from "../syncserviceplugin/requests.ts";
import { readChangedLines, refreshWaitingHeaders } from "../upload/completed-orders.ts";
import { findComputedLines } from "../upload/only-computed.ts";

/** So many fit into the address of a query. */
const IDS_PER_QUERY = 400;

type LastChange = Record<"Id" | "LastModifiedDate" | "LastModifiedById", string>;

/**
 * The server objects to an edit only where others have changed the record since the last sync: it takes for granted that the
 * device has heard of everything before. But it tells nothing of a record that was fetched on demand, or has gone to a
 * colleague. And it takes a record's last change for the technician's where the org's own code goes on with it as their other work
 * arrives, or the power went before the device had fetched what it had sent. What was missed comes before edits go up, so that
 * the technician is asked where they would overwrite it.
 */
export class SyncFetchUntoldChanges extends SyncStep {
  protected override async perform(): Promise<void> {
    await refreshWaitingHeaders(this);
    const query = `SELECT Id FROM ${BOTH_LOGS} WHERE operation = 'update'
      EXCEPT SELECT Id FROM ClientSyncLog WHERE operation <> 'update'`;
    const ids = await this._readIds(query, { isVital: true });
    // to lines and files the org's own code may have answered in the same second, and a visit may have been counted on another device
    const headers = (await readChangedLines(this)).map(({ header }) => header);
    const watched = new Set([...headers, ...(await readShared(this))]);
    const isWatched = (id: string) => watched.has(id) || Boolean(this._getState("FILES_LEFT_BEHIND"));
    for (const { value, values: own } of await this._byObject(ids)) {
      const answers = batchesOf(own, IDS_PER_QUERY).map((batch) => this.#untoldAmong(value, batch, isWatched));
      const values = (await Promise.all(answers)).flat();
      await this._commonSyncObjectRecords([{ value, values }], "update.incremental");
    }
  }

  /** Asks for the dates only, since nearly all records are as the device knows them. Without an answer any of them may not be. */
  async #untoldAmong(objectName: string, ids: string[], isWatched: (id: string) => boolean): Promise<string[]> {
    const question = `SELECT Id, LastModifiedDate, LastModifiedById FROM ${objectName} WHERE Id IN (${ids.map(queryLiteral)})`;
    const answer = await queryServer<LastChange>(question).catch(() => undefined);
    if (!answer?.records) return ids;
    const lastSync = (await this._getTimeOfLastAnswer()) ?? "";
    const isDated = Boolean((await this._getColumns(objectName))?.["CreatedDate"]);
    const columns = `Id, LastModifiedDate${isDated ? ", CreatedDate" : ""}`;
    const rows = await this._getRecordsByIds<SyncRecord>(objectName, ids, columns);
    const known = new Map(rows.map(({ Id, LastModifiedDate }) => [Id, LastModifiedDate]));
    // when the power went after one had got its id, the rest that the server knows of it is still missing here
    const incomplete = new Set(rows.flatMap(({ Id, CreatedDate }) => (isDated && !CreatedDate ? Id : [])));
    // of these they may want by now what the server has: then nobody has to ask them any more
    const disputed = new Set(await this._readIds(DISPUTED));
    const turns = this._getState("TURNS") ?? {}; // what goes up once more is compared with the server's last answer
    // these stay as the office wants them, where the server objects
    const computed = new Set(await findComputedLines(this, ids));
    const user = this._getUserId();
    return answer.records.flatMap(({ Id, LastModifiedDate, LastModifiedById }) => {
      const time = String(toStoredTime(LastModifiedDate));
      const isNews = time !== known.get(Id);
      const isLate = time >= lastSync;
      const isForeign = isLate && LastModifiedById !== user;
      const isUntold = computed.has(Id) ? isNews && !isForeign : isNews || isForeign || (isLate && isWatched(Id));
      return isUntold || incomplete.has(Id) || disputed.has(Id) || turns[Id] === "again" ? Id : [];
    });
  }
}

/**
 * To the server all answers of a checklist are one value, as is all that is measured at a machine, and two visits that two have
 * counted are one number. What others have there comes here first, and goes up with the technician's.
 */
export async function readShared(step: SyncStep): Promise<string[]> {
  const isShared = [answersField(), ...notesInChecklists(), readingsField()].map(
    (field) => `instr(new_values, ${sqlLiteral(field)}) > 0`,
  );
  const query = `SELECT Id FROM ClientSyncLog WHERE operation = 'update' AND (${isShared.join(" OR ")}) UNION ${WAITING_COUNTS}`;
  return step._readIds(query, { isVital: true });
}

KLOR.Package("com.tarvonel.client.sync.api").Class("SyncFetchUntoldChanges", SyncFetchUntoldChanges);
