import { KLOR, type Outcome } from "#lib/utils";
import { type Sql, sqlLiteral } from "#lib/utils/sql-literal";
import type { SqlRow } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import { update } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import type { ErrorRecord, ServerReply, ServerRequest, ValueMapEntry } from "../api.ts";
import { readAtServer } from "../download/at-server.ts";
import { deleteHere, linesOf, settle, takeAway } from "../download/forget-records.ts";
import { deletedAmong } from "../download/untold-deletions.ts";
import type { Operation, SyncRecords } from "../sync-step/change-log.ts";
import type { SyncRecord } from "../sync-step/described-records.ts";
import type { SqlRequest } from "../sync-step/device-requests.ts";
import { isHidden } from "../sync-step/object-describes.ts";
import { SyncStep } from "../sync-step.ts";
import { type NamedRecord, noteReferences, readReferences, replacingReferences } from "./local-references.ts";
import { type Facts, planPass } from "./plan.ts";
import type { UploadPart } from "./run-state.ts";
import { type Outcomes, type Turn, type Turns, whenAnswered } from "./turns.ts";
import { type Action, type ActionKind, callWebServices, forgettingCalls, readActions } from "./web-service-actions.ts";

/** A step that handles a part of the server's answer to a data sync. It is done when everything is written. */
export interface Responder extends SyncStep {
  /** `sent` are the ids that this very request has brought to the server: an upload may go in several. */
  responseHandler(content: unknown, sent: readonly string[]): PromiseLike<void>;
}

/** The base of the steps that carry the technician's work to the server. */
export class UploadStep extends SyncStep {
  /** What may go up, and what has to wait, rests on all that these steps read: after a failed read the run sends nothing. */
  override _initSQLServiceRequest<Row extends object = SqlRow>(request: SqlRequest): Outcome<Row[]> {
    return super._initSQLServiceRequest({ isVital: request.query?.startsWith("SELECT"), ...request });
  }

  /** Stores what a step would send by itself. All go as one request, in which the first step for a part also handles its answer. */
  setStateForSyncRequest(name: UploadPart, { data }: { data: { valueMap: ValueMapEntry[] } }, step: Responder): void {
    if (data.valueMap.length === 0) return;
    const { valueMap = [], syncEvent = step } = this._getState(`ONE_CALL_SYNC.${name}`) ?? {};
    this._setState(`ONE_CALL_SYNC.${name}`, { valueMap: [...valueMap, ...data.valueMap], syncEvent });
  }

  /**
   * Answers with the reason where the org's own code has refused, or stumbled, and where an object is hidden. After any other
   * failure the request can be repeated.
   */
  _attempt(request: ServerRequest): Promise<{ answer?: ServerReply | null; refusal?: string }> {
    return new Promise((resolve) => {
      this._initHTTPServiceRequest({ ...request, canFail: true }).done((answer, _, errorData, isAnswered) => {
        const [reason, code] = (errorData ?? []) as ErrorRecord[];
        const isWebService = request.protocol === "WSSOAP";
        const isOwnCode = code?.errorMsg === `Error Code:${isWebService ? "" : "APEX_ERROR"}`;
        const isRefused = isOwnCode || (!isWebService && (Boolean(isAnswered) || isHidden(errorData)));
        resolve({ answer, refusal: isRefused ? reason?.errorMsg : undefined });
      });
    });
  }

  /** Takes out the records that can't go in this pass. Answers whether there were any. */
  _filterUnsyncableRecords(found: SyncRecords): boolean {
    return this._holdBack([found]).length > 0;
  }

  /** The same for several sets of which one request is made. Answers the records. */
  _holdBack(sets: readonly SyncRecords[], facts: Partial<Facts> = {}): string[] {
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
   * Notes what the server has made of records that have gone up, and what it has against them. Where nobody has anything to decide
   * about that, `needless` says how the record goes on.
   */
  async _noteOutcomes(outcomes: Outcomes, operation: Operation, needless: Turns = {}): Promise<void> {
    const turns = this._goOn(outcomes.keys(), (turn, id) => whenAnswered(turn, outcomes.get(id)!, needless[id]));
    for (const [id, { kind, reason }] of outcomes) {
      if (turns[id] === "again") this._setState("RECURSIVE_DATA_SYNC", true);
      if (turns[id] === "taken" || turns[id] === "again" || needless[id] === "next sync") continue;
      await this._handleServerErrors({ [reason]: [id] }, operation, kind === "disputed");
    }
    // who has gone on with a refused record meanwhile may have corrected it
    const refused = [...outcomes.keys()].filter((id) => outcomes.get(id)!.kind === "refused" && turns[id] === "over");
    const changed = `SELECT Id FROM ClientSuccSyncLog WHERE operation = 'update' AND Id IN (${sqlLiteral(refused)})`;
    if (refused.length > 0) await this._askAgain(await this._readIds(changed));
  }

  /** From where each of these records stands, `next` says where it goes. Answers all turns. */
  _goOn(ids: Iterable<string>, next: (turn: Turn | undefined, id: string) => Turn): Turns {
    const turns = { ...this._getState("TURNS") };
    for (const id of ids) turns[id] = next(turns[id], id);
    this._setState("TURNS", turns);
    return turns;
  }

  /** What the server makes of these records comes at the end of the run, whatever this one has fetched of them before. */
  async _fetchLater(ids: readonly string[]): Promise<void> {
    const requests = await this._byObject(ids);
    const wanted = { ...this._getState("DATA_PURGE.FETCH_IDS") };
    for (const { value, values } of requests) wanted[value] = [...new Set([...(wanted[value] ?? []), ...values])];
    this._setState("DATA_PURGE.FETCH_IDS", wanted);
    const fetched = this._getState("TX_FETCH_RECORD_IDS") ?? {};
    for (const id of ids) delete fetched[id];
  }

  /**
   * What is typed after a change whose answer never arrives waits behind it, until the server has said what it has. Answers which of
   * them are still there to be sent.
   */
  async _markAsSent(ids: readonly string[], isOnItsWay: boolean): Promise<string[]> {
    if (ids.length === 0) return [];
    return this._readIds(
      `${update("ClientSyncLog", { sent: isOnItsWay ? "true" : "" }, { Id: [...ids] })} RETURNING Id`,
    );
  }

  /** Lets records name others by the ids that the server has given these. Answers what names records without one. */
  async _updateUnsyncableRecords(remoteIds: Readonly<Record<string, string>>): Promise<NamedRecord[]> {
    const references = await readReferences((request) => this._initSQLServiceRequest(request));
    const queryArray = replacingReferences(references, remoteIds);
    if (queryArray.length > 0) await this._initSQLServiceRequest({ queryArray });
    return references.filter(({ localId }) => !Object.hasOwn(remoteIds, localId));
  }

  /** The calls of web services that saves have asked for. */
  _getWebserviceActions(kinds: ActionKind[]): PromiseLike<Action[]> {
    return readActions(this, kinds);
  }

  /** Makes them, and calls back whatever has come of it. Answers the ids of the records for which it has called any. */
  async _triggerWebserviceActions(kinds: ActionKind[], callback?: () => void): Promise<string[]> {
    const served = await callWebServices(this, kinds);
    callback?.call(this);
    return served;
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
   * The technician gives up changes: the records become what they are on the server, or go where it has none. Answers which
   * ones have come; a record of which the server says nothing, or that cannot be stored, keeps its change.
   */
  async _takeServerVersions(ids: readonly string[]): Promise<string[]> {
    const restored: string[] = [];
    for await (const { objectName, reply, absent } of readAtServer(this, await this._byObject(ids))) {
      const options = { before: givingUp };
      restored.push(...(await this._processTXFetchResult(objectName, "update.incremental", reply, options)));
      const missing = await this._readIds(givenUp(absent));
      const gone = await deletedAmong(objectName, missing);
      const lines = await linesOf(this, gone);
      await deleteHere(this, [...lines, ...gone]);
      // the server needs not hear of it
      await settle(this, lines, { deletedFrom: KLOR.getCustomObjectName("Service_Order_Line") });
      await settle(this, gone, { deletedFrom: objectName });
      // what else waits for a record that was given to others can go up once it is back
      const hidden = missing.filter((id) => !gone.includes(id));
      await settle(this, hidden, { alongside: [forgettingCalls(hidden)] });
      await takeAway(this, objectName, hidden);
    }
    return restored;
  }
}

/** Not where the technician has gone on with the record: then they are asked anew. */
function givenUp(ids: readonly string[]): Sql {
  return `SELECT Id FROM ClientSyncConflict WHERE override_flag = 'SERVER_OVERRIDE' AND Id IN (${sqlLiteral(ids)})
    AND Id NOT IN (SELECT Id FROM ClientWriteIntent)`;
}

function givingUp(ids: readonly string[]): Sql[] {
  const tables = ["ClientSyncLog", "ClientSuccSyncLog", "ClientSyncConflict"]; // in this order: the last one says what is given up
  return tables.map((table) => `DELETE FROM ${table} WHERE Id IN (${givenUp(ids)})`);
}

/** Those that have values to send. */
export function filled(records: Record<string, SyncRecord>): [id: string, record: SyncRecord][] {
  return Object.entries(records).filter(([, record]) => Object.keys(record).length > 0);
}

KLOR.Package("com.tarvonel.client.sync.syncdataapi").Class("SyncDataEvent", UploadStep);
