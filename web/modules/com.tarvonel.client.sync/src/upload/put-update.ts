import { KLOR } from "#lib/utils";
import { sqlLiteral } from "#lib/utils/sql-literal";
import { answersField, notesInChecklists } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/answers";
import { readingsField } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/readings";
import { sqlName, update } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import {
  noteComputedFields,
  readComputedFields,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/computed-fields";
import { WAITING_COUNTS } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/counted-fields";
import type { ServerReply, ValueMapEntry } from "../api.ts";
import { notingTaken, tellOfLateEdits } from "../steps/closed-fields.ts";
import type { LogRow, SyncConflict, SyncRecords } from "../syncevent/change-log.ts";
import type { SyncRecord } from "../syncevent/described-records.ts";
import type { ObjectRequest } from "../syncevent/record-downloads.ts";
import { disputedIn, objectionsIn } from "../syncevent/refusals.ts";
import { idsIn } from "../syncevent/service-data.ts";
import { askAgainAfterFiles, ordersClosedForFiles, recordsAwaitingFiles } from "./awaited-files.ts";
import { headersOfWaiting } from "./completed-orders.ts";
import { settle } from "./forget-records.ts";
import { noteHeldBefore } from "./held-before.ts";
import { lookAgain } from "./needless-disputes.ts";
import { findComputedLines, isOnlyComputed } from "./only-computed.ts";
import { readRows } from "./read-rows.ts";
import type { UploadRequest } from "./run-state.ts";
import { filled, type Responder, SyncDataEvent } from "./sync-data-event.ts";
import { forgetCallsFor } from "./web-service-actions.ts";

/** By object the ids that the server has taken, and its objections: by their text the ids that they concern. */
type Answer = Record<string, unknown> & { CONFLICT?: unknown; ERROR?: unknown };

/** In the cache: lines that the server has refused although only formulas had changed them. Most are locked. */
const REFUSED_LINES = "PURGE_ON_CONFIG_SYNC.REFUSED_LINES";

/**
 * Brings changes of known records to the server. Where both sides have changed a record, or the server has refused a
 * change, it waits for the technician's decision; this step carries it out.
 */
export class SyncPutUpdate extends SyncDataEvent implements Responder {
  readonly #objects = new Set<string>();
  readonly #sent = new Map<string, SyncRecord>();
  readonly #logged: LogRow[] = [];
  #awaitingFiles: ReadonlySet<string> = new Set();

  protected override async perform(): Promise<void> {
    const time = await this._getLastSyncTime("UPDATE");
    const isMerging = await this.getIsFieldMergeEnabled();
    this._setState("IsFieldMergeEnabled", isMerging);
    this.__logger.info(`SyncPutUpdate: Is Field Merge Enabled IPAD018_SET016 : ${isMerging}`);
    if (!isMerging) await this.#completeRecords();
    await this.#fetchShared(isMerging);
    await tellOfLateEdits(this);
    const query = "SELECT * FROM ClientSyncConflict WHERE operation = 'update'";
    const rows = await readRows<SyncConflict>(this, { query });
    if (!rows) return; // nobody knows which records are undecided, so none may overwrite the server's
    const decided = (flag: SyncConflict["override_flag"], type?: SyncConflict["error_type"]) =>
      rows.filter((row) => row.override_flag === flag && (!type || row.error_type === type)).map(({ Id }) => Id);

    const found = await this._getSyncRecords("update");
    await this._leaveOutIncomplete(found);
    if (this._getState("FAILED")) return; // nothing leaves, and decisions still hold for the next sync
    const retried = decided("CLIENT_OVERRIDE", "error"); // the server shall notice what others have done since
    const tooEarly = await ordersClosedForFiles(this, found);
    const early = [...(this._getState("REFUSED_BEFORE_FILES") ?? []), ...tooEarly]; // their files are still to come
    if (tooEarly.length > 0) this._setState("REFUSED_BEFORE_FILES", early);
    const undecided = new Set([...rows.map(({ Id }) => Id).filter((id) => !retried.includes(id)), ...early]);
    const settled = (this._getState("SETTLED_RECORDS") ?? []).filter((id) => found.records[id] && !undecided.has(id));
    const forced = isMerging ? [] : settled; // the server would object again to whole records
    this._filterSyncRecordsById(
      found,
      found.ids.filter((id) => !undecided.has(id) && !forced.includes(id)),
    );
    if (this._filterUnsyncableRecords(found)) this._setState("RECURSIVE_DATA_SYNC", true);
    const insisted = await this.#changesOf([...decided("CLIENT_OVERRIDE", "conflict"), ...forced]);
    await this.#leaveOutHeaders([found, insisted]);
    const again = settled.filter((id) => found.records[id] || insisted.records[id]);
    this._setState("SENT_AGAIN", [...(this._getState("SENT_AGAIN") ?? []), ...again]);
    const held = this._getState("WAITING_HEADERS") ?? [];
    this._setState(
      "SETTLED_RECORDS",
      settled.filter((id) => held.includes(id)),
    );

    const stamp = { key: "SYNC_TIME_STAMP", value: time };
    const insertTime = { key: "PUT_INSERT_TIME", value: this._getState("PUT_INSERT_TIME") };
    const updates = this.#requestFor(found, "UPDATE", [stamp, insertTime]);
    const overrides = this.#requestFor(insisted, "CLIENT_OVERRIDE", [stamp]);
    if (updates) this._setState("ONE_CALL_SYNC.PUT_UPDATE", { request: updates, syncEvent: this });
    if (overrides) this._setState("ONE_CALL_SYNC.CLIENT_OVERRIDES", { request: overrides, syncEvent: this });
    const first = insisted.ids.filter((id) => isMerging && insisted.syncLogRecords[id]?.sent !== "true");
    await noteHeldBefore(this, this.#sent, first);
    await this.#markAsSent(true);
    this.#awaitingFiles = await recordsAwaitingFiles(this);
    await this.#takeServerVersions(decided("SERVER_OVERRIDE"));
  }

  /** They wait for their lines, except where the last pass has brought no new ids: what these wait for may have been refused. */
  async #leaveOutHeaders(all: SyncRecords[]): Promise<void> {
    const headers = this._getState("HAS_NO_NEW_IDS") ? [] : await headersOfWaiting(this);
    const waiting = headers.filter((id) => all.some(({ records }) => records[id]));
    this._setState("WAITING_HEADERS", waiting);
    if (waiting.length === 0) return;
    this._setState("RECURSIVE_DATA_SYNC", true);
    for (const found of all) {
      this._filterSyncRecordsById(
        found,
        found.ids.filter((id) => !waiting.includes(id)),
      );
    }
  }

  /** What the technician insists on: the fields that they have changed, and no others. They may have changed only its lines. */
  async #changesOf(ids: string[]): Promise<SyncRecords> {
    const query = `SELECT * FROM ClientSyncLog WHERE Id IN (${sqlLiteral(ids)})`;
    const logged = await this._initSQLServiceRequest<LogRow>({ query });
    const rows = ids.map((Id) => logged.find((row) => row.Id === Id) ?? { Id, new_values: JSON.stringify({ Id }) });
    return this._getSyncRecordResults(rows, "update", true);
  }

  async responseHandler(content: unknown, sent: readonly string[]): Promise<void> {
    const answer = this._serviceDataToObject(content) as Answer;
    const listed = [...this.#objects].flatMap((object) => idsIn(answer[object]));
    const copies = this._getState("AT_SERVER") ?? {};
    const takenBefore = sent.filter((id) => copies[id]?.sent === this.#sent.get(id)); // by an earlier page of the answer
    const answered = [...listed, ...disputedIn(answer.CONFLICT), ...takenBefore];
    answer.ERROR = objectionsIn(content as ServerReply, answer.ERROR, { sent, answered });
    const disputed = new Set([answer.CONFLICT, answer.ERROR].flatMap(disputedIn));
    const fetchIds = { ...this._getState("DATA_PURGE.FETCH_IDS") };
    const taken: string[] = [];
    for (const object of this.#objects) {
      const ids = idsIn(answer[object]);
      if (ids.length === 0) continue;
      taken.push(...ids.filter((id) => !disputed.has(id)));
      fetchIds[object] = [...new Set([...(fetchIds[object] ?? []), ...ids])];
    }
    this._setState("DATA_PURGE.FETCH_IDS", fetchIds);
    const fetched = (this._getState("TX_FETCH_RECORD_IDS") ?? {}) as Record<string, true>;
    for (const id of taken) delete fetched[id]; // it was as before this upload
    const changes = this.#logged.filter(({ Id }) => taken.includes(Id));
    await settle(this, taken, { alongside: notingTaken(changes) });
    const values = taken.map((id) => this.#sent.get(id)!);
    for (const each of values) this._noteAtServer(String(each["Id"]), { sent: each, answer: undefined });
    await this._beginEditsAt(values); // those that were made meanwhile
    await this.#markAsSent(false);
    await this._handlePutUpdateErrors(answer);
  }

  /** What is typed after a change whose answer never arrives waits behind it, until the server has said what it has. */
  async #markAsSent(isOnItsWay: boolean): Promise<void> {
    if (this.#sent.size === 0) return;
    const query = update("ClientSyncLog", { sent: isOnItsWay ? "true" : "" }, { Id: [...this.#sent.keys()] });
    await this._initSQLServiceRequest({ query });
  }

  async _handlePutUpdateErrors({ CONFLICT, ERROR }: Answer): Promise<void> {
    const settled = await this.#settleNeedless(disputedIn(CONFLICT));
    await this._handleServerErrors(CONFLICT, "update", true);
    await this._deleteSyncConflict(settled);
    await this._handleServerErrors(ERROR, "update");
    const refused = this._refusalsIn(ERROR).flatMap(([, ids]) => idsIn(ids));
    await this.#giveUpComputed(disputedIn(CONFLICT), refused);
    // the org may want the photos first: once they are there, it is asked again
    const early = refused.filter((id) => this.#awaitingFiles.has(id));
    if (early.length > 0) await askAgainAfterFiles(this, early);
  }

  /**
   * Nobody has anything to decide about lines that only formulas have changed here, and that the office has changed or locked. What
   * is refused goes up once more: somebody may just have had the line in hand.
   */
  async #giveUpComputed(contested: readonly string[], refused: readonly string[]): Promise<void> {
    const lines = await findComputedLines(this, [...contested, ...refused]);
    if (lines.length === 0) return;
    const known = KLOR.toObject<string[]>((await this._getCache(REFUSED_LINES)) || "[]");
    const waiting = lines.filter((id) => refused.includes(id) && !known.includes(id));
    await this._setCache(REFUSED_LINES, JSON.stringify([...known, ...waiting]));
    await this._deleteSyncConflict(waiting);
    const Id = lines.filter((id) => !waiting.includes(id));
    if (Id.length === 0) return;
    const query = update("ClientSyncConflict", { override_flag: "SERVER_OVERRIDE" }, { Id });
    await this._initSQLServiceRequest({ query });
    await this._takeServerVersions(Id);
  }

  /**
   * Answers the records in which nobody has anything to decide. They go up once more: where the server objects even so, and has
   * nothing new, the technician decides.
   */
  async #settleNeedless(disputed: readonly string[]): Promise<string[]> {
    const looked = await lookAgain(this, disputed, this.#sent);
    if (looked.length === 0) return [];
    const ids = looked.map(({ id }) => id);
    const contested = await this._getSyncConflicts("update");
    const sentAgain = this._getState("SENT_AGAIN") ?? [];
    const first = ids.filter((id) => !contested[id] && !sentAgain.includes(id));
    this._setState("SETTLED_RECORDS", [...(this._getState("SETTLED_RECORDS") ?? []), ...first]);
    // others may go on with them: that waits for the next sync. But whole records have gone up insistently
    const hasNews = (id: string) =>
      this._getState("IsFieldMergeEnabled") && looked.some((each) => each.id === id && each.hasNews);
    return [...first, ...ids.filter((id) => !contested[id] && sentAgain.includes(id) && hasNews(id))];
  }

  /**
   * To the server all answers of a checklist are one value, as is all that is measured at a machine, and two visits that two have
   * counted are one number. What others have there comes here first, and goes up with the technician's.
   */
  async #fetchShared(isMerging: boolean): Promise<void> {
    const isShared = [answersField(), ...notesInChecklists(), readingsField()].map(
      (field) => `instr(new_values, ${sqlLiteral(field)}) > 0`,
    );
    const answers = `SELECT Id FROM ClientSyncLog WHERE operation = 'update' AND (${isShared.join(" OR ")})`;
    // of whole records the server itself says whether others have changed them, unless the technician insists
    const insisted =
      "SELECT Id FROM ClientSyncConflict WHERE error_type = 'conflict' AND override_flag = 'CLIENT_OVERRIDE'";
    const query = isMerging ? `${answers} UNION ${WAITING_COUNTS}` : `${answers} AND Id IN (${insisted})`;
    const rows = await this._initSQLServiceRequest<{ Id: string }>({ query });
    const requests = new Map<string, string[]>();
    for (const { Id } of rows) {
      const object = await this._describeObjectByKeyPrefix(Id.slice(0, 3));
      if (object) requests.set(object.name, [...(requests.get(object.name) ?? []), Id]);
    }
    const wanted = [...requests].map(([value, values]) => ({ value, values }));
    if (wanted.length > 0) await this._commonSyncObjectRecords(wanted, "update.incremental");
  }

  /**
   * When the power went after a new record had got its id, the rest that the server knows of it is still missing here. Sent
   * as a whole, the record would lose it there, too.
   */
  async #completeRecords(): Promise<void> {
    const changed = "SELECT Id FROM ClientSyncLog WHERE operation = 'update'";
    const prefixes = await this._initSQLServiceRequest<{ prefix: string }>({
      query: `SELECT DISTINCT substr(Id, 1, 3) COLLATE BINARY AS prefix FROM (${changed})`,
    });
    const requests: ObjectRequest[] = [];
    for (const { prefix } of prefixes) {
      const object = await this._describeObjectByKeyPrefix(prefix);
      if (!object?.fields.some(({ name }) => name === "CreatedDate")) continue;
      const rows = await this._initSQLServiceRequest<{ Id: string }>({
        query: `SELECT Id FROM ${sqlName(object.name)} WHERE Id IN (${changed}) AND coalesce(CreatedDate, '') = ''`,
      });
      if (rows.length > 0) requests.push({ value: object.name, values: rows.map(({ Id }) => Id) });
    }
    if (requests.length > 0) await this._commonSyncObjectRecords(requests, "update.incremental");
  }

  #requestFor(found: SyncRecords, key: "UPDATE" | "CLIENT_OVERRIDE", head: ValueMapEntry[]): UploadRequest | undefined {
    const { byObject, oldRecords, describe, syncLogRecords } = found;
    const isMerging = this._getState("IsFieldMergeEnabled");
    // the office may lock an order that is completed: what was done on it goes first
    const isOrder = ([keyPrefix]: [string, unknown]) =>
      describe[keyPrefix]?.name === KLOR.getCustomObjectName("Service_Order");
    const inOrder = Object.entries(byObject).sort((one, other) => Number(isOrder(one)) - Number(isOrder(other)));
    const objects = inOrder.flatMap(([keyPrefix, records]): ValueMapEntry[] => {
      const value = describe[keyPrefix]?.name;
      const own = filled(records);
      if (!value || own.length === 0) return [];
      this.#objects.add(value);
      for (const [id, record] of own) this.#sent.set(id, record);
      this.#logged.push(...own.flatMap(([id]) => syncLogRecords[id] ?? []));
      // what has got no answer is repeated without insisting: others may have gone on with what the server has taken
      const keyOf = (id: string) => (syncLogRecords[id]?.sent === "true" ? "UPDATE" : key);
      const valueMap: ValueMapEntry[] = own.map(([id, record]) => ({ key: keyOf(id), value: JSON.stringify(record) }));
      const before = own.map(([id]) => JSON.stringify(oldRecords[id] ?? {}));
      if (isMerging) valueMap.push({ key: "BEFORE_SAVE", values: before });
      return [{ key: "object_name", value, valueMap: [{ key: "Fields", valueMap }] }];
    });
    return objects.length > 0 ? this._uploadRequest("PUT_UPDATE", [...head, ...objects]) : undefined;
  }

  async #takeServerVersions(ids: string[]): Promise<void> {
    const query = `SELECT Id, new_values FROM ClientSyncLog WHERE Id IN (${sqlLiteral(ids)})`;
    const givenUp = ids.length > 0 ? await this._initSQLServiceRequest<LogRow>({ query }) : [];
    const restored = await this._takeServerVersions(ids);
    if (restored.length === 0) return;
    await this._initSQLServiceRequest({ query: forgetCallsFor(restored) });
    for (const fields of await readComputedFields()) {
      if (!restored.includes(fields.recordId)) continue;
      const change = givenUp.find(({ Id }) => Id === fields.recordId);
      // the technician's lines are still there; but who gives up nothing but a sum doesn't want it again
      const values = isOnlyComputed(change, Object.keys(fields.values)) ? undefined : {};
      await noteComputedFields({ ...fields, values });
    }
  }
}

KLOR.Package("com.tarvonel.client.sync.api").Class("SyncPutUpdate", SyncPutUpdate);
