import { KLOR } from "#lib/utils";
import { type Sql, sql, sqlName } from "#lib/utils/sql";
import { batchesOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/batches";
import { sendInEverSmallerParts } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/ever-smaller-parts";
import { translateWords } from "#toolkit/core/texts";
import type { ServerReply, ServerRequest } from "../api.ts";
import type { SyncRecord } from "./described-records.ts";
import { withoutOwnCopies } from "./own-copies.ts";
import { idsIn, partsOf, type ServiceData, serviceDataToObject } from "./service-data.ts";
import type { SyncStep } from "./sync-step.ts";
import { StepSyncTimes } from "./sync-times.ts";

/** Records to fetch: their object and their ids. */
export interface ObjectRequest {
  value: string;
  values: string[];
}

/**
 * Where the records go: "insert" and "update" write into the copy of the object's table, the others into the live one. Inserts
 * leave out what this run has already fetched, and what the explorer has locked.
 */
export type DownloadAction = "insert" | "update" | "insert.incremental" | "update.incremental";

/** Compares the server's records, in the form in which they are stored, with the technician's edits of them. */
export type Compare = (records: SyncRecord[]) => PromiseLike<unknown>;

interface Handling {
  /** Returns statements that run first, in the same transaction. It gets the ids of the records in a reply. */
  before?(ids: string[]): Sql[];
  compare?: Compare;
}

interface Batch {
  objectName: string;
  ids: string[];
}

interface Job {
  batch: Batch;
  store(reply: ServiceData): Promise<void>;
  fail(reason: unknown): void;
}

declare module "../api.ts" {
  interface RunState {
    /** How many records the run has downloaded, by object. */
    RECORD_COUNTS?: Record<string, number>;
    /** The ids of the records that the purge of this run keeps, by object. */
    DO_NOT_PURGE_IDS?: Record<string, Record<string, true>>;
  }
}

/** More may be too much for the server's memory. */
export const RECORDS_PER_REQUEST = 150;
/** How many requests of a step are on their way at the same time. */
const REQUESTS_AT_ONCE = 3;
/** How often the server is asked for ids that it neither sends nor reports as gone. */
const PASSES = 3;
const REPORTED_DUPLICATES = 100;

/** Fetches records by their ids and stores them, batch after batch, so that memory holds a few hundred at a time. */
export class StepRecordDownloads extends StepSyncTimes {
  #duplicates = 0;
  /** Batches that wait for their turn. */
  readonly #waiting: Job[] = [];
  #workers = 0;
  /** How many records of an object the server can send at once, where it has failed on more. */
  readonly #mostAtOnce = new Map<string, number>();

  readonly _serviceDataToObject = serviceDataToObject;

  /** Returns the ids of the records that the server has sent. */
  async _commonSyncObjectRecords(
    this: SyncStep,
    requests: readonly ObjectRequest[],
    action: DownloadAction,
    handling?: Handling,
  ): Promise<string[]> {
    const stored: string[] = [];
    await this.#download(this.#batchesOf(requests, action), async (reply, { objectName }) => {
      await this._processTXFetchResult(objectName, action, reply, stored, handling);
    });
    return stored;
  }

  /** Asks again for records that the server has left out without reporting them as gone. */
  async _commonSyncObjectRecordsWithInternalBatching(
    this: SyncStep,
    requests: readonly ObjectRequest[],
    action: DownloadAction,
  ): Promise<string[]> {
    const stored: string[] = [];
    let batches = this.#batchesOf(requests, action);
    for (let pass = 1; batches.length > 0; pass++) {
      const missing: Batch[] = [];
      const before = stored.length;
      await this.#download(batches, async (reply, { objectName, ids }) => {
        const gone = absentFrom(reply, objectName);
        const received = await this._processTXFetchResult(objectName, action, reply);
        stored.push(...received);
        const settled = new Set([...gone, ...received]);
        const left = ids.filter((id) => !settled.has(id));
        if (left.length > 0) missing.push({ objectName, ids: left });
      });
      const isHopeless = pass === PASSES || stored.length === before || this._getState("FAILED");
      if (isHopeless && missing.length > 0) {
        this.__onError(`Records that the server does not send: ${missing.flatMap(({ ids }) => ids).join(", ")}`);
        break;
      }
      batches = missing;
    }
    return stored;
  }

  /** Leaves out the records that the device has. If that can't be read, all are fetched once more. */
  async _missingHere({ value, values }: ObjectRequest): Promise<ObjectRequest> {
    const query = sql`SELECT Id FROM ${sqlName(value)} WHERE Id IN (${values})`;
    const here = new Set(await this._readIds(query, { canFail: true }).catch(() => []));
    return { value, values: values.filter((id) => !here.has(id)) };
  }

  /**
   * Returns the records, and what else the server says about them. If they are too much for its memory, they come in ever
   * smaller parts. Without a record that can't be had even alone, the run fails: sums and uploads would take it for deleted.
   */
  async _commonSyncObjectRecordBatch(this: SyncStep, objectName: string, ids: string[]): Promise<ServiceData> {
    const replies: (ServerReply | null | undefined)[] = [];
    const fetch = async (part: readonly string[]): Promise<string | undefined> => {
      if (this._getState("FAILED")) return;
      const { answer, refusal } = await this._attempt(questionFor(objectName, part));
      replies.push(answer);
      // the office may have hidden the object while work on its records waits for upload
      if (!refusal || (part.length === ids.length && !(await this._describeObject(objectName)))) return;
      this.#mostAtOnce.set(objectName, Math.min(this.#limitFor(objectName), Math.ceil(part.length / 2)));
      return refusal;
    };
    for (const part of batchesOf(ids, this.#limitFor(objectName))) {
      await sendInEverSmallerParts(part, fetch, async (id) => {
        const question = { ...questionFor(objectName, [id]), complaint: complaintAbout(objectName, id) };
        replies.push(await this._initHTTPServiceRequest(question)); // a refusal ends the run
      });
    }
    const parts = replies.map(serviceDataToObject);
    return {
      0: parts.flatMap((part) => part[0] ?? []),
      SAFE_TO_DELETE: parts.flatMap((part) => partsOf(part["SAFE_TO_DELETE"])),
    };
  }

  /** Stores the records of a reply. Returns their ids, and also adds them to those that are already `stored`. */
  async _processTXFetchResult(
    this: SyncStep,
    objectName: string,
    action: DownloadAction,
    reply: ServiceData,
    stored: string[] = [],
    { before, compare = (found) => this._findConflicts(found) }: Handling = {},
  ): Promise<string[]> {
    const records = recordsIn(reply[0]);
    if (records.length === 0) return [];
    const type = (records.at(-1)!["attributes"] as { type?: string } | undefined)?.type ?? objectName;
    const fetched = this._shared("TX_FETCH_RECORD_IDS", {});
    const ids = records.map(({ Id }) => String(Id));
    for (const id of ids) fetched[id] = true;
    for (const record of records) delete record["attributes"];

    this._bufferRecordNames(records);
    if (action === "insert" || action === "update") {
      await this._insertReplaceRecord(type, records);
    } else {
      const others = await withoutOwnCopies(this, type, records);
      await this.#announceNew(type, others); // before they are stored, since that removes the time zone from their times
      if (action === "insert.incremental") await this._insertRecordIncremental(type, others);
      else {
        await this._noteParts(type, ids);
        await this._insertReplaceRecordIncremental(type, others, true, before?.(ids));
        await compare(others);
      }
    }
    this._countRecordsSynced(records, type);
    stored.push(...ids);
    return ids;
  }

  _countRecordsSynced({ length }: readonly unknown[], objectName?: string): void {
    if (length === 0) return;
    const recordCount = (this._getState("RECORD_COUNTS_TOTAL") ?? 0) + length;
    this._setState("RECORD_COUNTS_TOTAL", recordCount);
    if (objectName) {
      const counts = this._shared("RECORD_COUNTS", {});
      counts[objectName] = (counts[objectName] ?? 0) + length;
    }
    this.__onProgress({ recordCount });
  }

  /** Makes the purge of this run keep these records. */
  _recordNotPurgeIds(objectName: string, ids: readonly string[]): void {
    const kept = this._shared("DO_NOT_PURGE_IDS", {});
    kept[objectName] ??= {};
    for (const id of ids) kept[objectName][id] = true;
  }

  _commonSaveRecordIds(requests: readonly ObjectRequest[]): void {
    for (const { value, values } of requests) this._recordNotPurgeIds(value, values);
  }

  /** Announces new records on a device that the technician wears. */
  async #announceNew(this: SyncStep, objectName: string, records: readonly SyncRecord[]): Promise<void> {
    const service = KLOR.getClient().getServiceInstance("com.tarvonel.client.integration");
    if (!service?.wearable || !(await this._ensureSObjectTableExists(objectName))) return;
    const { values } = await this._missingHere({ value: objectName, values: records.map(({ Id }) => String(Id)) });
    const missing = new Set(values);
    service.notifyNewRecords(
      objectName,
      records.filter(({ Id }) => missing.has(String(Id))),
    );
  }

  #batchesOf(requests: readonly ObjectRequest[] | undefined, action: DownloadAction): Batch[] {
    return (requests ?? []).flatMap(({ value: objectName, values }) => {
      this._recordNotPurgeIds(objectName, values);
      const isInsert = action === "insert" || action === "insert.incremental";
      const ids = isInsert ? this.#newIdsIn(values) : values;
      if (isInsert && ids.length > 0) this.__onInfo(`(DC) Download ${ids.length} records of type ${objectName}`);
      return batchesOf(ids, RECORDS_PER_REQUEST).map((batch) => ({ objectName, ids: batch }));
    });
  }

  async #download(
    this: SyncStep,
    batches: Batch[],
    store: (reply: ServiceData, batch: Batch) => Promise<void>,
  ): Promise<void> {
    const work = batches.map(
      (batch) =>
        new Promise<void>((resolve, reject) => {
          this.#waiting.push({ batch, store: (reply) => store(reply, batch).then(resolve, reject), fail: reject });
        }),
    );
    while (this.#workers < REQUESTS_AT_ONCE && this.#waiting.length > 0) void this.#workOff();
    await Promise.all(work);
  }

  /**
   * Asks for the next batch while the previous one is being written, but for no more: downloads must not outrun the database.
   */
  async #workOff(this: SyncStep): Promise<void> {
    this.#workers++;
    let writing: Promise<void> | undefined;
    for (let job = this.#waiting.shift(); job; job = this.#waiting.shift()) {
      const reply = await this._commonSyncObjectRecordBatch(job.batch.objectName, job.batch.ids).catch(job.fail);
      await writing;
      if (reply) writing = job.store(reply);
    }
    this.#workers--;
  }

  #limitFor(objectName: string): number {
    return this.#mostAtOnce.get(objectName) ?? RECORDS_PER_REQUEST;
  }

  #newIdsIn(ids: readonly string[]): string[] {
    const locked = this._getState("IGNORE_OBJECTS") ?? {};
    const fetched = this._shared("TX_FETCH_RECORD_IDS", {});
    return ids.filter((id) => {
      if (!id || locked[id]) return false;
      if (fetched[id]) this.#reportDuplicate(id);
      return !fetched[id];
    });
  }

  /** Several questions may well name the same record. */
  #reportDuplicate(id: string): void {
    this.#duplicates++;
    if (this.#duplicates < REPORTED_DUPLICATES) this.__logger.debug(`Duplicate record Id sent by server: ${id}`);
    if (this.#duplicates === REPORTED_DUPLICATES) this.__logger.debug("Too many duplicate record Ids to report");
  }
}

/** The org's own reason seldom names the record. */
function complaintAbout(objectName: string, id: string): string {
  const text = translateWords("The server can't send this record, but your office can help: {{record}}");
  return KLOR.string.substitute(text, { record: `${objectName} ${id}` });
}

function questionFor(objectName: string, ids: readonly string[]): ServerRequest {
  const valueMap = [{ key: "TX_OBJECT", value: objectName, values: [...ids] }];
  return {
    methodName: "DataSyncRequest",
    data: { eventType: "SYNC", eventName: "TX_FETCH", valueMap },
    subDesc: `${objectName} x${ids.length}`,
  };
}

/** The ids of records that the server no longer has, or not for this technician. */
export function absentFrom(reply: ServiceData, objectName: string): string[] {
  return partsOf(reply["SAFE_TO_DELETE"]).flatMap((part) => idsIn(part[objectName]));
}

/** The records in a part of a reply. */
export function recordsIn(texts: unknown): SyncRecord[] {
  return [texts ?? []].flat().flatMap((text) => {
    const record = KLOR.toObject<SyncRecord>(text);
    return record && typeof record === "object" ? [record] : [];
  });
}
