import { KLOR, type Outcome } from "#lib/utils";
import { type Sql, sql, sqlName } from "#lib/utils/sql";
import { update } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { takeBackInExplorer } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/explorer-copies";
import { readAtServer } from "../download/at-server.ts";
import { linesOf } from "../download/belonging-records.ts";
import { settle } from "../download/forget-records.ts";
import { takeAway } from "../download/take-deletions.ts";
import { deletedAmong } from "../download/untold-deletions.ts";
import { askMember, takeCallbacks } from "../sync-step/callbacks.ts";
import { type Operation, type SyncRecords, sendRefusedAgain, storeRefusals } from "../sync-step/change-log.ts";
import { groupByObject, readIds, type SyncRecord } from "../sync-step/described-records.ts";
import { runSql, trySql } from "../sync-step/device-requests.ts";
import { storeReply } from "../sync-step/record-downloads.ts";
import { SyncStep } from "../sync-step.ts";
import { deleteHere } from "./delete-here.ts";
import { type NamedRecord, noteReferences, readReferences, replacingReferences } from "./local-references.ts";
import { type Facts, planPass } from "./plan.ts";
import type { ForeignResponder, StoredRequest } from "./requests-of-others.ts";
import type { UploadEntry, UploadPart } from "./run-state.ts";
import { goesAgain, type Turn, type Turns, type Verdicts, whenAnswered } from "./turns.ts";
import { type ActionKind, callWebServices, forgettingCalls, readActions } from "./web-service-actions.ts";

/** A step that handles a part of the server's answer to a data sync. */
export interface Responder extends SyncStep {
  /** The step's work lasts until everything is written. */
  responseHandler(content: unknown): unknown;
  /** The ids in the request that is answered, since an upload may go in several. */
  __sentIds?: readonly string[];
}

/** The base of the steps that send the technician's work to the server. */
export class UploadStep extends SyncStep {
  __sentIds: readonly string[] = [];
  /** The ids of the records for which a web service was called last. */
  __servedIds: readonly string[] = [];

  /** Stores what the technician has done. All parts go in one request, and this step handles the answer. */
  __prepareUpload(this: Responder, part: UploadPart, valueMap: UploadEntry[]): void {
    if (valueMap.length > 0) this.__shared("PREPARED_UPLOADS", {})[part] = { valueMap, syncEvent: this };
  }

  /** For steps of other modules: stores a request to go up as well. The first step that does so for a part handles the answer. */
  setStateForSyncRequest(part: UploadPart, request: StoredRequest, step: ForeignResponder): void {
    const stored = this._getState(`ONE_CALL_SYNC.${part}`);
    const requestCollection = [...(stored?.requestCollection ?? []), request];
    this._setState(`ONE_CALL_SYNC.${part}`, { syncEvent: step, ...stored, requestCollection });
  }

  /** Removes the records that can't go in this pass. Returns whether there were any. */
  _filterUnsyncableRecords(found: SyncRecords | null): boolean {
    return this.__holdBack(found ? [found] : []).length > 0;
  }

  /** Does the same for several sets that go in one request. Returns the ids of the removed records. */
  __holdBack(sets: readonly SyncRecords[], facts: Partial<Facts> = {}): string[] {
    const references = this._getState("UNSYNCABLE_RECORDS") ?? {};
    for (const found of sets) noteReferences(found, references);
    this._setState("UNSYNCABLE_RECORDS", references);
    const ids = sets.flatMap(({ records, byType }) => {
      const going = filled(records).map(([id]) => id);
      const masters = byType["master"] ?? {};
      return [...going.filter((id) => id in masters), ...going.filter((id) => !(id in masters))];
    });
    const waiting = planPass(ids, references, {
      turns: this._getState("TURNS") ?? {},
      ...facts,
      waiting: { ...this._getState("WAITING"), ...facts.waiting },
    });
    this._setState("WAITING", waiting);
    if (ids.some((id) => waiting[id] === "lines")) this._setState("RECURSIVE_DATA_SYNC", true);
    for (const found of sets) {
      const ready = Object.keys(found.records).filter((id) => !waiting[id]);
      if (ready.length < Object.keys(found.records).length) this._filterSyncRecordsById(found, ready);
    }
    return ids.filter((id) => waiting[id]);
  }

  /**
   * Notes what has become of uploaded records, and stores the server's objections. If nobody has to decide about one,
   * `needless` says what happens to the record next.
   */
  async __noteVerdicts(verdicts: Verdicts, operation: Operation, needless: Turns = {}): Promise<void> {
    const turns = this.__goOn(verdicts.keys(), (turn, id) => whenAnswered(turn, verdicts.get(id)!, needless[id]));
    for (const [id, { kind, reason }] of verdicts) {
      if (goesAgain(turns[id])) this._setState("RECURSIVE_DATA_SYNC", true);
      if (turns[id] === "taken" || goesAgain(turns[id]) || needless[id] === "next sync") continue;
      await storeRefusals(this, { [reason]: [id] }, operation, kind === "disputed");
    }
    // a technician who has changed a refused record meanwhile may have corrected it
    const refused = [...verdicts.keys()].filter((id) => verdicts.get(id)!.kind === "refused" && turns[id] === "over");
    const changed = sql`SELECT Id FROM ClientSuccSyncLog WHERE operation = 'update' AND Id IN (${refused})`;
    if (refused.length > 0) await sendRefusedAgain(this, await readIds(this, changed));
  }

  /** Moves these records on: `next` returns the new turn of each. Returns the turns of all records. */
  __goOn(ids: Iterable<string>, next: (turn: Turn | undefined, id: string) => Turn): Turns {
    const turns = { ...this._getState("TURNS") };
    for (const id of ids) turns[id] = next(turns[id], id);
    this._setState("TURNS", turns);
    return turns;
  }

  /** Has these records fetched at the end of the upload, even if this run has fetched them before. */
  async __fetchLater(ids: readonly string[]): Promise<void> {
    const requests = await groupByObject(this, ids);
    const wanted = { ...this._getState("DATA_PURGE.FETCH_IDS") };
    for (const { value, values } of requests) wanted[value] = [...new Set([...(wanted[value] ?? []), ...values])];
    this._setState("DATA_PURGE.FETCH_IDS", wanted);
    const fetched = this._getState("TX_FETCH_RECORD_IDS") ?? {};
    for (const id of ids) delete fetched[id];
  }

  /**
   * Marks logged changes as sent, or removes the mark. While a change is marked, later edits of the record wait behind it,
   * until the server has said what it has. Returns the ids of those that are still in the log.
   */
  async __markAsSent(ids: readonly string[], isOnItsWay: boolean): Promise<string[]> {
    if (ids.length === 0) return [];
    const sent = isOnItsWay ? "true" : "";
    return readIds(this, sql`${update("ClientSyncLog", { sent }, { Id: ids })} RETURNING Id`);
  }

  /**
   * Puts the server's ids into references. Returns the references to records that don't have one yet. Steps of other modules may
   * name further references, by local id; those that are done are taken out.
   */
  async _updateUnsyncableRecords(
    remoteIds: Readonly<Record<string, string>>,
    further?: Record<string, Omit<NamedRecord, "localId">[]> | null,
  ): Promise<NamedRecord[]> {
    const references = await readReferences((query) => runSql(this, query));
    const named = Object.keys(remoteIds).flatMap((localId) =>
      (further?.[localId] ?? []).filter(({ field }) => field).map((place) => ({ ...place, localId })),
    );
    const queryArray = replacingReferences([...references, ...named], remoteIds);
    for (const localId of Object.keys(remoteIds)) delete further?.[localId];
    if (queryArray.length > 0) await trySql(this, { queryArray });
    return references.filter(({ localId }) => !Object.hasOwn(remoteIds, localId));
  }

  /** Reads the web service calls that saves have asked for, or only counts them. */
  _getWebserviceActions(kinds?: ActionKind[] | null, onlyCount?: boolean): Outcome<object[]> {
    return readActions<object>(this, kinds, onlyCount ? sql`COUNT(*) AS count` : sql`*`);
  }

  /** Makes these calls, and ends even if some have failed. */
  async _triggerWebserviceActions(kinds: ActionKind[]): Promise<void> {
    this.__servedIds = await callWebServices(this, kinds);
  }

  /** Returns the ids of the records for which a call was made. */
  async __callWebServices(kinds: ActionKind[]): Promise<readonly string[]> {
    this.__servedIds = [];
    await askMember(this, this._triggerWebserviceActions, kinds);
    return this.__servedIds;
  }

  _filterSyncRecordsById(found?: SyncRecords, idsToKeep?: readonly string[]): void {
    if (!found || !idsToKeep) return;
    const kept = new Set(idsToKeep);
    const { records, oldRecords, parents, syncLogRecords, byObject, byType, byOrder } = found;
    const groups = [...Object.values(byObject), ...Object.values(byType), ...byOrder.flatMap(Object.values)];
    for (const group of [records, oldRecords, parents, syncLogRecords, ...groups] as Record<string, unknown>[]) {
      for (const id of Object.keys(group)) if (!kept.has(id)) delete group[id];
    }
  }

  /**
   * If the technician gives up changes, replaces their records with the server's versions, or deletes them if it has none.
   * Returns the ids of those that have arrived. If the server says nothing about a record, or if it can't be stored, the change
   * stays.
   */
  async __takeServerVersions(ids: readonly string[]): Promise<string[]> {
    const restored: string[] = [];
    await takeBackInExplorer(ids);
    for await (const { objectName, reply, absent } of readAtServer(this, await groupByObject(this, ids))) {
      const options = { before: givingUp };
      await storeReply(this, objectName, "update.incremental", reply, restored, options);
      const missing = await readIds(this, givenUp(absent));
      const gone = await deletedAmong(objectName, missing);
      const lines = await linesOf(this, gone);
      await deleteHere(this, [...lines, ...gone]);
      // the server needn't hear of these deletions
      await settle(this, lines, { deletedFrom: KLOR.getCustomObjectName("Service_Order_Line") });
      await settle(this, gone, { deletedFrom: objectName });
      // a record that was given to others may come back: whatever else waits for it can go up then
      const hidden = missing.filter((id) => !gone.includes(id));
      await settle(this, hidden, { alongside: [forgettingCalls(hidden)] });
      await takeAway(this, objectName, hidden);
    }
    return restored;
  }
}

/** Selects the records whose changes are given up. If the technician is just saving one again, they are asked once more. */
function givenUp(ids: readonly string[]): Sql {
  return sql`SELECT Id FROM ClientSyncConflict WHERE override_flag = 'SERVER_OVERRIDE' AND Id IN (${ids})
    AND Id NOT IN (SELECT Id FROM ClientWriteIntent)`;
}

function givingUp(ids: readonly string[]): Sql[] {
  // in this order, since the last one says what is given up
  const tables = ["ClientSyncLog", "ClientSuccSyncLog", "ClientSyncConflict"];
  return tables.map((table) => sql`DELETE FROM ${sqlName(table)} WHERE Id IN (${givenUp(ids)})`);
}

/** The records that have values to send. */
export function filled(records: Record<string, SyncRecord>): [id: string, record: SyncRecord][] {
  return Object.entries(records).filter(([, record]) => Object.keys(record).length > 0);
}

takeCallbacks(UploadStep, ["_triggerWebserviceActions"]);

KLOR.Package("com.tarvonel.client.sync.syncdataapi").Class("SyncDataEvent", UploadStep);
