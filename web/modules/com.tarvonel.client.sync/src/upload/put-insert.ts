import { KLOR } from "#lib/utils";
import { type Sql, sql } from "#lib/utils/sql";
import { SyncData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { groupsOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/groups";
import { deleteFrom, selectFrom, update } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { isLocalId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import {
  type Standing,
  standingOf,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/conflicts";
import {
  countedIn,
  IS_COUNTED,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/counted-fields";
import { notingMade } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/moved-machines";
import { DELETED, INCOMPLETE } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/notices";
import type { ServerReply, ValueMapEntry } from "../api.ts";
import { linesOf } from "../download/belonging-records.ts";
import { settle } from "../download/forget-records.ts";
import {
  type LogRow,
  readChanges,
  readConflicts,
  type SyncConflict,
  type SyncRecords,
} from "../sync-step/change-log.ts";
import { noteLateValues, tellOfUnsentValues } from "../sync-step/closed-fields.ts";
import { groupByObject, type ReducedDescribe, readIds, type SyncRecord } from "../sync-step/described-records.ts";
import { runSql, trySql } from "../sync-step/device-requests.ts";
import { beginEditsAt, refreshRecords } from "../sync-step/server-changes.ts";
import { valuesForServer } from "../sync-step/server-values.ts";
import { serviceDataToObject } from "../sync-step/service-data.ts";
import { notingTaken } from "../sync-step/taken-changes.ts";
import { forgetWaiting, readIncomplete, tellOfIncomplete } from "./awaited-records.ts";
import { beginWithFirstStatus, firstStatusIn } from "./completed-orders.ts";
import { goneHere } from "./delete-here.ts";
import { readPlannedEvents, tellOfEmptiedEvents } from "./emptied-events.ts";
import { notingNewIds } from "./interrupted-renaming.ts";
import { isNewcomer } from "./local-references.ts";
import type { Waiting } from "./plan.ts";
import { type InsertedRecord, planRenaming } from "./remote-ids.ts";
import { readVerdicts } from "./turns.ts";
import { leaveOutUnseenOwners } from "./unseen-owners.ts";
import { filled, type Responder, UploadStep } from "./upload-step.ts";

/** The server's ids by those of the device, for each object. */
type Answer = Record<string, Record<string, string>> & { PUT_INSERT_TIME?: string; ERROR?: unknown };

const CHANGES_NOTHING = sql`NOT EXISTS (SELECT 1 FROM json_each(new_values) AS mine WHERE mine.key <> 'Id'
  AND mine.value IS NOT json_extract(coalesce(nullif(old_values, ''), '{}'), '$."' || mine.key || '"'))`;

/** Sends new records to the server, and brings their new ids to the device. */
export class SyncPutInsert extends UploadStep implements Responder {
  /**
   * Records that an earlier run has sent without getting an answer. If they have arrived, others may have worked on them since.
   */
  #sentBefore = new Set<string>();
  /** The records that this run sends. */
  #found: Pick<SyncRecords, "records" | "syncLogRecords"> = { records: {}, syncLogRecords: {} };
  /** The values that are sent only after the records that wait for this one, by its id. */
  #later: SyncRecords["records"] = {};

  protected override async perform(): Promise<void> {
    await noteLateValues(this);
    await forgetWaiting(this, INCOMPLETE);
    const found = await readChanges(this, "insert");
    const logged = Object.values(found.syncLogRecords);
    this.#sentBefore = new Set(logged.filter(({ sent }) => sent === "true").map(({ Id }) => Id));
    // a record that was deleted during a sync is still in the log, but has no values to send. If it was sent before, it stays
    // there: the server may have it, and the next sync has to delete it there
    const empty = found.ids.filter((id) => !found.records[id]!["Id"] && !this.#sentBefore.has(id));
    await settle(this, await goneHere(this, empty));
    await leaveOutUnseenOwners(this, found);
    await this.#leaveOutCounts(found);
    const wanted = this._getState("INSERT_RECORD_IDS") ?? [];
    this._setState("UNSYNCABLE_RECORDS", {}); // references may have changed since the last pass
    const waiting = { ...(await readIncomplete(this)), ...(await this.#readUnwanted()) };
    await tellOfIncomplete(this, this.__holdBack([found], { waiting, wanted }));
    if (wanted.length === 0) {
      await this.#openCircle(found);
      this.#later = await beginWithFirstStatus(this, found);
    }

    this.#found = found;
    const idsOf = (type: "master" | "detail") =>
      found.byOrder.flatMap((tier) => filled(tier[type] ?? {}).map(([id]) => id));
    // each record goes once: a line with lines of its own is in its own tier, and in theirs
    const masters = new Set(idsOf("master"));
    const details = new Set(idsOf("detail").filter((id) => isLocalId(id) && !masters.has(id)));
    // marked as sent: from now on, the server has to be told if one of them is deleted, even if its answer never arrives
    const going = new Set(await this.__markAsSent([...masters, ...details], true));
    const isGoing = (id: string) => going.has(id);
    const entries = [
      ...entriesFor("Parent_Object", [...masters].filter(isGoing), found),
      ...entriesFor("Child_Object", [...details].filter(isGoing), found),
    ];
    this.__prepareUpload("PUT_INSERT", entries);
    const first = [...going].filter((id) => !this.#sentBefore.has(id));
    // edits from now on continue from the values that are sent. If the server refuses an order with its present status, it gets
    // the first one the next time
    const formOf = (id: string) => ({ ...found.records[id], ...firstStatusIn(found.syncLogRecords[id]), Id: id });
    await beginEditsAt(first.map(formOf), { isWhole: true });
  }

  async responseHandler(content: unknown): Promise<void> {
    const sent = this.__sentIds;
    const answer = serviceDataToObject(content) as Answer;
    if (answer.PUT_INSERT_TIME) this._setState("PUT_INSERT_TIME", answer.PUT_INSERT_TIME);
    const inserted = (await groupByObject(this, sent)).flatMap(({ value: object }) =>
      Object.entries(answer[object] ?? {})
        // the server may name a record twice, or without an id
        .filter(([localId, serverId]) => serverId && this.#found.records[localId])
        .map(([localId, serverId]) => ({ object, localId, serverId })),
    );
    await settle(this, serverIdsOf(inserted.filter(({ localId }) => !isLocalId(localId))));
    const named = inserted.filter(({ localId }) => isLocalId(localId));
    if (named.length > 0) await this.#takeOver(named);
    const taken = inserted.map(({ localId }) => localId);
    const verdicts = readVerdicts(content as ServerReply, answer, { sent, taken, turns: this._getState("TURNS") });
    await this.__noteVerdicts(verdicts, "insert");
    // a refused record isn't at the org. But if the org's code has failed, its answer has no time, and nobody knows
    const isRefused = (id: string) => answer.PUT_INSERT_TIME && verdicts.get(id)!.kind !== "taken";
    await this.__markAsSent([...verdicts.keys()].filter(isRefused), false);
  }

  /** Takes over what the server has made of new records. If that breaks off in between, the next sync or start finishes it. */
  async #takeOver(inserted: InsertedRecord[]): Promise<void> {
    await this.#noteIds(inserted);
    await this.#fetchCompleted(await this.#replaceIds(inserted));
  }

  /** Makes the whole application use the new ids from now on. */
  async #noteIds(inserted: InsertedRecord[]): Promise<void> {
    const changes = inserted.map(({ localId, serverId: Id }) => ({ Id, new_values: this.#filledValues(localId) }));
    const machines = inserted.filter(({ object }) => object === KLOR.getCustomObjectName("Installed_Product"));
    const made = notingMade(serverIdsOf(machines));
    await runSql(this, [...this.#deliveries(inserted), ...notingNewIds(inserted), ...notingTaken(changes), ...made]);
    for (const { localId, serverId } of inserted) {
      SyncData.addOpenRecordRemoteId(localId, serverId);
      this.__shared("MAP_REMOTE_IDS", {})[localId] = serverId;
    }
    this.__goOn(serverIdsOf(inserted), () => "taken");
    const [waiting, references] = [this._getState("WAITING") ?? {}, this._getState("UNSYNCABLE_RECORDS") ?? {}];
    const awaited = new Set(Object.keys(waiting).flatMap((id) => (waiting[id] === "id" ? (references[id] ?? []) : [])));
    if (inserted.some(({ localId }) => awaited.has(localId))) this._setState("RECURSIVE_DATA_SYNC", true);
    await SyncData.writeSyncRecords({}); // waits for saves that have begun with the old ids
  }

  /** Replaces the old ids with the new ones. Returns the records that are still on the device. */
  async #replaceIds(inserted: InsertedRecord[]): Promise<InsertedRecord[]> {
    const renaming = await planRenaming(inserted, (query) => runSql(this, query));
    await runSql(this, renaming.statements);
    if (renaming.isJoining) this._setState("RECURSIVE_DATA_SYNC", true);
    return renaming.remaining;
  }

  /** Fetches the records as the server has completed them, and makes later edits continue from there. */
  async #fetchCompleted(inserted: InsertedRecord[]): Promise<void> {
    const ids = serverIdsOf(inserted);
    await this.__fetchLater(ids);
    const requests = await groupByObject(this, ids);
    const wereKnown = new Set(serverIdsOf(inserted.filter(({ localId }) => this.#sentBefore.has(localId))));
    const planned = await readPlannedEvents(this, requests);
    // if a save was in progress when the record was sent, its values may have been sent, too
    const sent = inserted.filter(({ serverId }) => !wereKnown.has(serverId));
    const asSent = sent.map(({ localId, serverId: Id }) => ({ ...this.#found.records[localId], Id }));
    await beginEditsAt(asSent, { isWhole: true });
    const received = await refreshRecords(this, requests, undefined, { wereKnown });
    // edits now begin at the server's values. Those that were already sent with the record change nothing
    const edits = { Id: ids, operation: "update" } as const;
    await trySql(this, { query: deleteFrom("ClientSyncLog", edits, CHANGES_NOTHING) });
    const left = await readIds(this, selectFrom("ClientSyncLog", edits));
    if (left.length > 0) this._setState("RECURSIVE_DATA_SYNC", true);
    await tellOfUnsentValues(this);
    await tellOfEmptiedEvents(this, planned, received);
  }

  #filledValues(localId: string): string {
    const values = Object.entries(this.#found.records[localId] ?? {}).filter(
      ([name, value]) => name !== "Id" && value !== "0.0",
    );
    return JSON.stringify(Object.fromEntries(values));
  }

  /**
   * Removes earlier refusals, and the sent values from the log. They have arrived as they were logged: if the server has other
   * values by now, those are newer.
   */
  #deliveries(inserted: readonly InsertedRecord[]): Sql[] {
    const delivered = inserted.flatMap(({ localId }) => {
      const values = this.#found.syncLogRecords[localId]?.new_values;
      if (!values || this.#sentBefore.has(localId)) return [];
      const later = this.#later[localId];
      const new_values = later ? JSON.stringify(later) : "";
      const isAsSent = sql`new_values COLLATE BINARY = ${values}`;
      return update("ClientSyncLog", { new_values }, { Id: localId, operation: "insert" }, isAsSent);
    });
    return [deleteFrom("ClientSyncConflict", { Id: inserted.map(({ localId }) => localId) }), ...delivered];
  }

  /**
   * Finds new records that the technician has given up since the sync began, which the next sync deletes on the device, and lines
   * of orders that somebody has deleted.
   */
  async #readUnwanted(): Promise<Waiting> {
    const conflicts = Object.values(await readConflicts(this));
    const idsOf = (standing: Standing, isMeant: (conflict: SyncConflict) => boolean) =>
      conflicts.filter((each) => standingOf(each) === standing && isMeant(each)).map(({ Id }) => Id);
    const givenUp = idsOf("deleted", ({ operation }) => operation === "insert");
    const isGone = ({ error_message }: SyncConflict) => error_message === DELETED;
    const goneOrders = [...idsOf("asked", isGone), ...idsOf("given up", isGone)];
    return Object.fromEntries([...givenUp, ...(await linesOf(this, goneOrders))].map((id) => [id, "decision"]));
  }

  /**
   * Takes out what has been counted since a record was first sent, or is being counted right now: it follows as a change. That
   * way it is certain with which number the server has begun, whichever attempt has reached it.
   */
  async #leaveOutCounts({ records, syncLogRecords, describe }: SyncRecords): Promise<void> {
    if (filled(records).length === 0) return;
    await SyncData.writeSyncRecords({}); // waits until all saves that have begun are in the log
    const query = sql`SELECT Id, old_values FROM ClientSuccSyncLog WHERE ${IS_COUNTED} ORDER BY rowid`;
    const since = await runSql<Pick<LogRow, "Id" | "old_values">>(this, query);
    const sentBefore = Object.values(syncLogRecords).filter(({ Id }) => this.#sentBefore.has(Id));
    for (const { Id, old_values } of [...since.reverse(), ...sentBefore]) {
      const record = records[Id];
      if (!record?.["Id"]) continue;
      const before = KLOR.toObject<SyncRecord>(old_values || "{}");
      const begun = valuesForServer(before, describe[Id.slice(0, 3)] as ReducedDescribe, { isInsert: true });
      for (const field of countedIn(before)) {
        delete record[field];
        if (field in begun) record[field] = begun[field];
      }
    }
  }

  /**
   * If new records refer to each other in a circle, one goes without its reference, which follows as if it had been typed
   * meanwhile.
   */
  async #openCircle({ records, describe }: SyncRecords): Promise<void> {
    const references = this._getState("UNSYNCABLE_RECORDS") ?? {};
    const updateRecords = Object.entries(records).flatMap(([Id, record]) => {
      const named = Object.entries(record).filter(([field, value]) => field !== "Id" && isNewcomer(value, references));
      if (named.length === 0) return [];
      for (const [field] of named) delete record[field];
      const objectName = describe[Id.slice(0, 3)]!.name;
      const oldValues = Object.fromEntries(named.map(([field]) => [field, ""]));
      const newValues = Object.fromEntries(named);
      return { Id, objectName, oldValues: { ...oldValues, Id }, newValues: { ...newValues, Id } };
    });
    if (updateRecords.length === 0) return;
    await SyncData.writeSyncRecords({ updateRecords, isSuccessive: true });
    this._setState("RECURSIVE_DATA_SYNC", true);
  }
}

function entriesFor(key: string, ids: string[], { records, describe }: SyncRecords): ValueMapEntry[] {
  return Array.from(
    groupsOf(ids, (id) => describe[id.slice(0, 3)]!.name!),
    ([value, own]) => {
      const valueMap = own.map((id) => ({ key: id, value: JSON.stringify(records[id]) }));
      return { key, value, valueMap: [{ key: "Fields", valueMap }] };
    },
  );
}

function serverIdsOf(inserted: readonly InsertedRecord[]): string[] {
  return inserted.map(({ serverId }) => serverId);
}

KLOR.Package("com.tarvonel.client.sync.api").Class("SyncPutInsert", SyncPutInsert);
