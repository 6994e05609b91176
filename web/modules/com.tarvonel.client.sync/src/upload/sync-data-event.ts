import { KLOR, type Outcome, packageName } from "#lib/utils";
import { sqlLiteral } from "#lib/utils/sql-literal";
import type { SqlRow } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import { batchesOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/batches";
import { sqlName, update } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import type { ErrorRecord, ServerReply, ServerRequest, ValueMapEntry } from "../api.ts";
import type { SyncRecords } from "../syncevent/change-log.ts";
import type { SyncRecord } from "../syncevent/described-records.ts";
import type { SqlRequest } from "../syncevent/device-requests.ts";
import { isHidden } from "../syncevent/object-describes.ts";
import { absentFrom } from "../syncevent/record-downloads.ts";
import { SyncEvent } from "../syncevent.ts";
import { forgetIncomplete, tellOfIncomplete } from "./awaited-records.ts";
import { deleteHere, linesOf, settle, takeAway } from "./forget-records.ts";
import {
  completeRecords,
  namedBy,
  noteReferences,
  type ReferenceMap,
  readyRecords,
  referenceFields,
} from "./local-references.ts";
import type { UploadBody, UploadRequest } from "./run-state.ts";
import { deletedAmong } from "./untold-deletions.ts";
import { type Action, type ActionKind, callWebServices, forgetCallsFor, readActions } from "./web-service-actions.ts";

/** A step that handles a part of the server's answer to a data sync. It is done when everything is written. */
export interface Responder extends SyncEvent {
  /** `sent` are the ids that this very request has brought to the server: an upload may go in several. */
  responseHandler(content: unknown, sent: readonly string[]): PromiseLike<void>;
}

/** The base of the steps that carry the technician's work to the server. */
export class SyncDataEvent extends SyncEvent {
  /** What may go up, and what has to wait, rests on all that these steps read: after a failed read the run sends nothing. */
  override _initSQLServiceRequest<Row extends object = SqlRow>(request: SqlRequest): Outcome<Row[]> {
    return super._initSQLServiceRequest({ isVital: request.query?.startsWith("SELECT"), ...request });
  }

  /** Stores what the step would send. All steps together send one request. */
  setStateForSyncRequest(name: "PUT_DELETE" | "PUT_INSERT", request: UploadRequest, syncEvent: Responder): void {
    const stored = this._getState(`ONE_CALL_SYNC.${name}`) ?? { requestCollection: [], syncEvent };
    stored.requestCollection.push(request);
    this._setState(`ONE_CALL_SYNC.${name}`, stored);
  }

  _uploadRequest(eventName: string, valueMap: ValueMapEntry[]): UploadRequest {
    const data: UploadBody = { eventType: "SYNC", eventName, value: this._getClientId(), valueMap };
    return { methodName: "DataSyncRequest", data };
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

  /** Takes out the records that refer to one which the server will only know after this pass. Answers whether there were any. */
  _filterUnsyncableRecords(found: SyncRecords): boolean {
    const references = this._getState("UNSYNCABLE_RECORDS") ?? {};
    noteReferences(found, references);
    this._setState("UNSYNCABLE_RECORDS", references);
    const ready = readyRecords(found, references);
    const areHeldBack = ready.length < Object.keys(found.records).length;
    if (areHeldBack) this._filterSyncRecordsById(found, ready);
    return areHeldBack;
  }

  /**
   * What the explorer has stored without a required value waits for it, and so does what refers to such a new record, to one
   * that only an explorer of its own can send, or to one that was made since the sync began.
   */
  async _leaveOutIncomplete(found: SyncRecords): Promise<void> {
    if (!this._getState("INCOMPLETE_RECORDS")) await forgetIncomplete(this);
    const rows = await this._initSQLServiceRequest<{ Id: string }>({
      query: `SELECT Id FROM ClientSyncLogTransient UNION SELECT local_id FROM SyncDependentLog
        UNION SELECT Id FROM ClientSuccSyncLog WHERE operation = 'insert' AND Id NOT IN (SELECT Id FROM ClientSyncLog)`,
    });
    if (rows.length > 0) rows.push(...(await this.#partsMovedAlong()));
    const incomplete = new Set([...(this._getState("INCOMPLETE_RECORDS") ?? []), ...rows.map(({ Id }) => Id)]);
    if (incomplete.size === 0) return;
    const ready = completeRecords(found, incomplete);
    this._setState("INCOMPLETE_RECORDS", [...incomplete]);
    const going = new Set(ready);
    const waiting = Object.keys(found.records).filter((id) => !going.has(id));
    await tellOfIncomplete(this, namedBy(found, waiting));
    this._filterSyncRecordsById(found, ready);
  }

  /** Parts that have gone to another place with an incomplete machine: there, they would be without it. */
  async #partsMovedAlong(): Promise<{ Id: string }[]> {
    const machines = packageName("Installed_Product__c");
    const [known] = await this._initSQLServiceRequest({
      query: `SELECT Id FROM ClientSyncLogTransient WHERE ObjectName = '${machines}' LIMIT 1`,
    });
    if (!known) return []; // not every device has machines
    const isMoved = ["Site__c", "Sub_Location__c"].map((place) => `new_values LIKE '%"${packageName(place)}"%'`);
    return this._initSQLServiceRequest<{ Id: string }>({
      isVital: false, // who may not see what a machine is part of sends all
      query: `SELECT Id FROM ClientSyncLog WHERE (${isMoved.join(" OR ")}) AND Id IN (
        WITH RECURSIVE family(Id) AS (SELECT Id FROM ClientSyncLogTransient
          UNION SELECT part.Id FROM family JOIN ${machines} AS part ON part.${packageName("Parent__c")} = family.Id)
        SELECT Id FROM family)`,
    });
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

  /** Lets records refer to others by the ids that the server has given those. */
  async _updateUnsyncableRecords(
    remoteIds: Record<string, string>,
    references: ReferenceMap = this._getState("UNSYNCABLE_RECORDS") ?? {},
  ): Promise<void> {
    const queryArray = Object.keys(references)
      .filter((localId) => Object.hasOwn(remoteIds, localId))
      .flatMap((localId) => {
        const statements = referenceUpdates(references[localId]!, localId, remoteIds[localId]!);
        delete references[localId];
        return statements;
      });
    if (queryArray.length > 0) await this._initSQLServiceRequest({ queryArray });
  }

  /** Fields of records that wait for upload, or have been saved since it began, and that name a record of the device. */
  async _referencesInRecords(): Promise<ReferenceMap> {
    const references: ReferenceMap = {};
    const logs = "SELECT Id FROM ClientSyncLog UNION SELECT Id FROM ClientSuccSyncLog";
    const prefixes = await this._initSQLServiceRequest<{ prefix: string }>({
      query: `SELECT DISTINCT substr(Id, 1, 3) COLLATE BINARY AS prefix FROM (${logs})`,
    });
    for (const { prefix } of prefixes) {
      const object = await this._describeObjectByKeyPrefix(prefix);
      const fields = object ? referenceFields(object) : [];
      if (!object || fields.length === 0) continue;
      const isLocal = fields.map((field) => `${sqlName(field)} LIKE '%local_%'`).join(" OR ");
      const columns = ["Id", ...fields].map(sqlName).join(", ");
      const records = await this._initSQLServiceRequest<SyncRecord>({
        query: `SELECT ${columns} FROM ${sqlName(object.name)} WHERE Id IN (${logs}) AND (${isLocal})`,
      });
      const byId = Object.fromEntries(records.map((record) => [String(record["Id"]), record]));
      noteReferences({ records: byId, describe: { [prefix]: object } }, references);
    }
    return references;
  }

  /**
   * The technician gives up changes: the records become what they are on the server, or go where it has none. Answers which
   * ones have come; a record of which the server says nothing, or that cannot be stored, keeps its change.
   */
  async _takeServerVersions(ids: readonly string[]): Promise<string[]> {
    const restored: string[] = [];
    for (const keyPrefix of new Set(ids.map((id) => id.slice(0, 3)))) {
      const object = await this._describeObjectByKeyPrefix(keyPrefix);
      const own = object ? ids.filter((id) => id.startsWith(keyPrefix)) : [];
      for (const batch of batchesOf(own)) {
        const reply = await this._commonSyncObjectRecordBatch(object!.name, batch);
        const options = { before: givingUp };
        restored.push(...(await this._processTXFetchResult(object!.name, "update.incremental", reply, options)));
        const query = givenUp(absentFrom(reply, object!.name));
        const absent = (await this._initSQLServiceRequest<{ Id: string }>({ query })).map(({ Id }) => Id);
        const gone = await deletedAmong(object!.name, absent);
        const lines = await linesOf(this, gone);
        await deleteHere(this, [...lines, ...gone]);
        // the server needs not hear of it
        await settle(this, lines, { deletedFrom: KLOR.getCustomObjectName("Service_Order_Line") });
        await settle(this, gone, { deletedFrom: object!.name });
        // what else waits for a record that was given to others can go up once it is back
        const hidden = absent.filter((id) => !gone.includes(id));
        await settle(this, hidden, { alongside: [forgetCallsFor(hidden)] });
        await takeAway(this, object!.name, hidden);
      }
    }
    return restored;
  }
}

/** Not where the technician has gone on with the record: then they are asked anew. */
function givenUp(ids: readonly string[]): string {
  return `SELECT Id FROM ClientSyncConflict WHERE override_flag = 'SERVER_OVERRIDE' AND Id IN (${sqlLiteral(ids)})
    AND Id NOT IN (SELECT Id FROM ClientWriteIntent)`;
}

function givingUp(ids: readonly string[]): string[] {
  const tables = ["ClientSyncLog", "ClientSuccSyncLog", "ClientSyncConflict"]; // in this order: the last one says what is given up
  return tables.map((table) => `DELETE FROM ${table} WHERE Id IN (${givenUp(ids)})`);
}

/** One statement for each field. The technician may have chosen something else since the references were noted. */
function referenceUpdates(items: ReferenceMap[string], localId: string, serverId: string): string[] {
  const ids = new Map<string, { object: string; field: string; Id: string[] }>();
  for (const item of items) {
    if ("isInsert" in item) continue;
    const { object, field, recId } = item;
    const key = `${object}.${field}`;
    const group = ids.get(key) ?? { object, field, Id: [] };
    group.Id.push(recId);
    ids.set(key, group);
  }
  return [...ids.values()].map(({ object, field, Id }) =>
    update<string>(object, { [field]: serverId }, { Id, [field]: localId }),
  );
}

/** Those that have values to send. */
export function filled(records: Record<string, SyncRecord>): [id: string, record: SyncRecord][] {
  return Object.entries(records).filter(([, record]) => Object.keys(record).length > 0);
}

KLOR.Package("com.tarvonel.client.sync.syncdataapi").Class("SyncDataEvent", SyncDataEvent);
