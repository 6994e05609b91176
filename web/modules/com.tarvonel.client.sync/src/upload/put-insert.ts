import { KLOR } from "#lib/utils";
import { sqlLiteral } from "#lib/utils/sql-literal";
import { SyncData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { noteOwnForm } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/disputes";
import { groupsOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/groups";
import { deleteFrom, selectFrom, update } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { isLocalId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import {
  countedIn,
  IS_COUNTED,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/counted-fields";
import { notingMade } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/moved-machines";
import { DELETED } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/notices";
import type { ServerReply, ValueMapEntry } from "../api.ts";
import { noteLateValues, notingTaken, tellOfUnsentValues } from "../steps/closed-fields.ts";
import type { LogRow, SyncConflict, SyncRecords } from "../syncevent/change-log.ts";
import type { ReducedDescribe, SyncRecord } from "../syncevent/described-records.ts";
import { valuesForServer } from "../syncevent/server-values.ts";
import { forgetIncomplete, readIncomplete, tellOfIncomplete } from "./awaited-records.ts";
import { beginWithFirstStatus, firstStatusIn } from "./completed-orders.ts";
import { readPlannedEvents, tellOfEmptiedEvents } from "./emptied-events.ts";
import { goneHere, linesOf, settle } from "./forget-records.ts";
import { noteNewIds } from "./interrupted-renaming.ts";
import { isNewcomer } from "./local-references.ts";
import type { Waiting } from "./plan.ts";
import { readRows } from "./read-rows.ts";
import { type InsertedRecord, joiningStatements, lookAtDevice, renamingStatements } from "./remote-ids.ts";
import { filled, type Responder, SyncDataEvent } from "./sync-data-event.ts";
import { readOutcomes, type Turn } from "./turns.ts";
import { leaveOutUnseenOwners } from "./unseen-owners.ts";

/** By object: the server's id for each id of the device. */
type Answer = Record<string, Record<string, string>> & { PUT_INSERT_TIME?: string; ERROR?: unknown };

const CHANGES_NOTHING = `NOT EXISTS (SELECT 1 FROM json_each(new_values) AS mine WHERE mine.key <> 'Id'
  AND mine.value IS NOT json_extract(coalesce(nullif(old_values, ''), '{}'), '$."' || mine.key || '"'))`;

/** Brings new records to the server, and its ids for them to the device. */
export class SyncPutInsert extends SyncDataEvent implements Responder {
  /** Records that an earlier run has sent without hearing of it: others may have worked on them since. */
  #sentBefore = new Set<string>();
  /** The log's rows of what this run sends. */
  #sent: SyncRecords["syncLogRecords"] = {};
  #records: SyncRecords["records"] = {};
  /** By id: what the server shall hear after what waits for these records. */
  #later: SyncRecords["records"] = {};

  protected override async perform(): Promise<void> {
    await noteLateValues(this);
    await forgetIncomplete(this);
    const marked = await this.#markNew();
    const found = await this._getSyncRecords("insert");
    await this.#leaveOutDeleted(found);
    await leaveOutUnseenOwners(this, found);
    await this.#leaveOutCounts(found);
    const wanted = this._getState("INSERT_RECORD_IDS") ?? [];
    this._setState("UNSYNCABLE_RECORDS", {}); // who names what may have changed since the last pass
    const waiting = { ...(await readIncomplete(this)), ...(await this.#readGivenUp()) };
    const held = this._holdBack([found], { waiting, goTogether: wanted.length > 0 });
    await tellOfIncomplete(this, held);
    if (wanted.length > 0) this.#keepWanted(found, wanted);
    else {
      await this.#openCircle(found);
      this.#later = await beginWithFirstStatus(this, found);
    }

    this.#sent = found.syncLogRecords;
    this.#records = found.records;
    const going = new Set<string>();
    const entries = [
      ...this.#entriesFor("Parent_Object", "master", found, going),
      ...this.#entriesFor("Child_Object", "detail", found, going),
    ];
    this.setStateForSyncRequest("PUT_INSERT", { data: { valueMap: entries } }, this);
    await this.#beginAtSent(marked, going, found);
  }

  async responseHandler(content: unknown, sent: readonly string[]): Promise<void> {
    const answer = this._serviceDataToObject(content) as Answer;
    if (answer.PUT_INSERT_TIME) this._setState("PUT_INSERT_TIME", answer.PUT_INSERT_TIME);
    const inserted = (await this._byObject(sent)).flatMap(({ value: object }) =>
      Object.entries(answer[object] ?? {})
        .filter(([localId, serverId]) => serverId && this.#records[localId]) // it may also come twice, or have got none
        .map(([localId, serverId]) => ({ object, localId, serverId })),
    );
    const known = inserted.filter(({ localId }) => !isLocalId(localId));
    await settle(
      this,
      known.map(({ serverId }) => serverId),
    );
    if (known.length < inserted.length) await this.#takeOver(inserted.filter(({ localId }) => isLocalId(localId)));
    const taken = inserted.map(({ localId }) => localId);
    const outcomes = readOutcomes(content as ServerReply, answer, { sent, taken, turns: this._getState("TURNS") });
    await this._noteOutcomes(outcomes, "insert");
    // what the org refuses in an answer it hasn't got; where it has only stumbled, it tells no time, and nobody knows
    const isRefused = (id: string) => answer.PUT_INSERT_TIME && outcomes.get(id)!.kind !== "taken";
    await this._markAsSent([...outcomes.keys()].filter(isRefused), false);
  }

  async #takeOver(inserted: InsertedRecord[]): Promise<void> {
    const changes = inserted.map(({ localId, serverId: Id }) => ({ Id, new_values: this.#filledValues(localId) }));
    const machines = inserted.filter(({ object }) => object === KLOR.getCustomObjectName("Installed_Product"));
    const made = notingMade(machines.map(({ serverId }) => serverId));
    const notes = [...this.#deliveries(inserted), ...noteNewIds(inserted), ...notingTaken(changes), ...made];
    if (!(await readRows(this, { queryArray: notes, doRollBack: true, isVital: true }))) return;
    const remoteIds = { ...this._getState("MAP_REMOTE_IDS") };
    const turns: Record<string, Turn> = { ...this._getState("TURNS") };
    for (const { localId, serverId } of inserted) {
      remoteIds[localId] = serverId;
      turns[serverId] = "taken";
      SyncData.addOpenRecordRemoteId(localId, serverId);
    }
    this._setState("MAP_REMOTE_IDS", remoteIds);
    this._setState("TURNS", turns);
    const [waiting, references] = [this._getState("WAITING") ?? {}, this._getState("UNSYNCABLE_RECORDS") ?? {}];
    const awaited = new Set(Object.keys(waiting).flatMap((id) => (waiting[id] === "id" ? (references[id] ?? []) : [])));
    if (inserted.some(({ localId }) => awaited.has(localId))) this._setState("RECURSIVE_DATA_SYNC", true);
    // from here on saves use the new ids; those that have begun before shall end first
    await SyncData.writeSyncRecords({});

    // a save may have put the new id into the record already
    const localIds = inserted.map(({ localId }) => localId);
    const unseen = new Set(await goneHere(this, localIds));
    const renamed = inserted.filter(({ localId }) => unseen.has(localId)).map(({ serverId }) => serverId);
    const gone = new Set(await goneHere(this, renamed));
    const records = inserted.map((record) => ({ ...record, isGone: gone.has(record.serverId) }));
    const read = <Found extends object>(request: { query: string }) => this._initSQLServiceRequest<Found>(request);
    const joining = await joiningStatements(inserted, read);
    const queryArray = [...joining, ...renamingStatements(records, await lookAtDevice(read))];
    const isRenamed = await readRows(this, { queryArray, doRollBack: true, isVital: true });
    if (!isRenamed) return;
    if (joining.length > 0) this._setState("RECURSIVE_DATA_SYNC", true);

    const ids = records.flatMap(({ serverId, isGone }) => (isGone ? [] : serverId));
    await this._fetchLater(ids);
    const requests = await this._byObject(ids);
    const wereKnown = inserted.filter(({ localId }) => this.#sentBefore.has(localId)).map(({ serverId }) => serverId);
    const planned = await readPlannedEvents(this, requests);
    // what was being saved as the record went may have gone with it
    const sent = inserted.filter(({ localId }) => !this.#sentBefore.has(localId));
    const asSent = sent.map(({ localId, serverId: Id }) => ({ ...this.#records[localId], Id }));
    await this._beginEditsAt(asSent, { isWhole: true });
    const received = await this._refreshRecordsFromServer(requests, new Set(wereKnown));
    // what the office's rules have filled in is nobody else's change to a page on which the record was made
    for (const record of received) {
      const isOwn = !wereKnown.includes(String(record["Id"])) && record["LastModifiedById"] === this._getUserId();
      if (isOwn) noteOwnForm(record);
    }
    // edits begin at what the server has by now: only then it is known which of them had come with the record
    const edits = { Id: ids, operation: "update" } as const;
    await this._initSQLServiceRequest({ query: `${deleteFrom("ClientSyncLog", edits)} AND ${CHANGES_NOTHING}` });
    const left = await this._readIds(selectFrom("ClientSyncLog", edits));
    if (left.length > 0) this._setState("RECURSIVE_DATA_SYNC", true);
    await tellOfUnsentValues(this);
    await tellOfEmptiedEvents(this, planned, received);
  }

  #filledValues(localId: string): string {
    const values = Object.entries(this.#records[localId] ?? {}).filter(
      ([name, value]) => name !== "Id" && value !== "0.0",
    );
    return JSON.stringify(Object.fromEntries(values));
  }

  /** What was sent for the first time has arrived as it was logged: where the server holds something else by now, that is newer. */
  #deliveries(inserted: readonly InsertedRecord[]): string[] {
    return inserted.flatMap(({ localId }) => {
      const values = this.#sent[localId]?.new_values;
      if (!values || this.#sentBefore.has(localId)) return [];
      const later = this.#later[localId];
      const new_values = later ? JSON.stringify(later) : "";
      const delivered = update("ClientSyncLog", { new_values }, { Id: localId, operation: "insert" });
      return `${delivered} AND new_values COLLATE BINARY = ${sqlLiteral(values)}`;
    });
  }

  /** The technician may have decided so since the sync began. The next one deletes them here. */
  async #readGivenUp(): Promise<Waiting> {
    const conflicts = Object.values(await this._getSyncConflicts());
    const idsOf = (decision: SyncConflict["override_flag"], isMeant: (conflict: SyncConflict) => boolean) =>
      conflicts.filter((each) => each.override_flag === decision && isMeant(each)).map(({ Id }) => Id);
    const givenUp = idsOf("CLIENT_DELETE", ({ operation }) => operation === "insert");
    const goneOrders = idsOf("SERVER_OVERRIDE", ({ error_message }) => error_message === DELETED);
    return Object.fromEntries([...givenUp, ...(await linesOf(this, goneOrders))].map((id) => [id, "decision"]));
  }

  /** Who deletes one of them from now on has to tell the server, even if its answer never arrives. */
  async #markNew(): Promise<string[]> {
    const sentBefore = "SELECT Id FROM ClientSyncLog WHERE operation = 'insert' AND sent = 'true'";
    this.#sentBefore = new Set(await this._readIds(sentBefore));
    return this._readIds(`UPDATE ClientSyncLog SET sent = 'true'
      WHERE operation = 'insert' AND record_type <> 'attachment' AND coalesce(sent, '') <> 'true' RETURNING Id`);
  }

  /** What is typed from now on changes what goes to the server in this pass. The others have not been sent after all. */
  async #beginAtSent(
    marked: readonly string[],
    going: ReadonlySet<string>,
    { records, syncLogRecords }: SyncRecords,
  ): Promise<void> {
    const staying = marked.filter((id) => !going.has(id));
    await this._markAsSent(staying, false);
    // if the server refuses an order as it is now, it gets the first status the next time
    const formOf = (id: string) => ({ ...records[id], ...firstStatusIn(syncLogRecords[id]), Id: id });
    const sent = marked.filter((id) => going.has(id)).map(formOf);
    await this._beginEditsAt(sent, { isWhole: true });
  }

  /** A record that was deleted while a sync ran is still in the log, but has no values that could be sent. */
  async #leaveOutDeleted(found: SyncRecords): Promise<void> {
    const going = new Set(filled(found.records).map(([id]) => id));
    const empty = found.ids.filter((id) => !going.has(id));
    await settle(this, await goneHere(this, empty));
    this._filterSyncRecordsById(found, [...going]);
  }

  /**
   * What has been counted since a record first went, or is being counted right now, follows as a change. So it is certain with which
   * number the server has begun, whichever sending it has taken.
   */
  async #leaveOutCounts({ records, syncLogRecords, describe }: SyncRecords): Promise<void> {
    if (filled(records).length === 0) return;
    await SyncData.writeSyncRecords({}); // saves that have begun are in the log then
    const query = `SELECT Id, old_values FROM ClientSuccSyncLog WHERE ${IS_COUNTED} ORDER BY rowid`;
    const since = await this._initSQLServiceRequest<Pick<LogRow, "Id" | "old_values">>({ query });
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

  /** Where new records name each other, one begins without that. The rest follows as if it had been typed meanwhile. */
  async #openCircle({ records, describe }: SyncRecords): Promise<void> {
    const references = this._getState("UNSYNCABLE_RECORDS") ?? {};
    const updateRecords = Object.entries(records).flatMap(([Id, record]) => {
      const named = Object.entries(record).filter(([field, value]) => field !== "Id" && isNewcomer(value, references));
      if (named.length === 0) return [];
      for (const [field] of named) delete record[field];
      const oldValues = { Id, ...Object.fromEntries(named.map(([field]) => [field, ""])) };
      return {
        Id,
        objectName: describe[Id.slice(0, 3)]!.name,
        oldValues,
        newValues: { Id, ...Object.fromEntries(named) },
      };
    });
    if (updateRecords.length === 0) return;
    await SyncData.writeSyncRecords({ updateRecords, isSuccessive: true });
    this._setState("RECURSIVE_DATA_SYNC", true);
  }

  /** Others have asked for these records; they go with all new records that they refer to. */
  #keepWanted(found: SyncRecords, wanted: readonly string[]): void {
    const kept = new Set<string>();
    const keep = (id: string) => {
      if (kept.has(id) || !found.records[id]) return;
      kept.add(id);
      Object.values(found.records[id]).map(String).forEach(keep);
    };
    wanted.forEach(keep);
    this._filterSyncRecordsById(found, [...kept]);
  }

  /** Each record goes once: a line with lines of its own stands in its own tier, and in theirs. */
  #entriesFor(
    key: string,
    type: "master" | "detail",
    { byOrder, describe }: SyncRecords,
    going: Set<string>,
  ): ValueMapEntry[] {
    const own = new Map(byOrder.flatMap((tier) => filled(tier[type] ?? {})));
    const isNew = (id: string) => !going.has(id) && (type === "master" || isLocalId(id));
    const groups = groupsOf([...own.keys()].filter(isNew), (id) => describe[id.slice(0, 3)]!.name!);
    return Array.from(groups, ([value, ids]) => {
      for (const id of ids) going.add(id);
      const valueMap = ids.map((id) => ({ key: id, value: JSON.stringify(own.get(id)) }));
      return { key, value, valueMap: [{ key: "Fields", valueMap }] };
    });
  }
}

KLOR.Package("com.tarvonel.client.sync.api").Class("SyncPutInsert", SyncPutInsert);
