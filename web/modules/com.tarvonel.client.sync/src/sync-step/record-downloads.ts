/** Fetches records by their ids and stores them, batch after batch, so that memory holds a few hundred at a time. */
import { KLOR } from "#lib/utils";
import { type Sql, sql, sqlName } from "#lib/utils/sql";
import { batchesOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/batches";
import { sendInEverSmallerParts } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/ever-smaller-parts";
import { translateWords } from "#toolkit/core/texts";
import type { ServerReply, ServerRequest } from "../api.ts";
import { readIds, type SyncRecord } from "./described-records.ts";
import { askForDescribe } from "./object-describes.ts";
import { withoutOwnCopies } from "./own-copies.ts";
import { perStep } from "./per-step.ts";
import { countRecords } from "./record-counts.ts";
import { noteRecordNames } from "./record-names.ts";
import { addMissingRecords, storeRecords, storeUnderEdits } from "./record-writes.ts";
import { findConflicts, noteParts } from "./server-changes.ts";
import { askServer, tryServer } from "./server-requests.ts";
import { idsIn, partsOf, type ServiceData, serviceDataToObject } from "./service-data.ts";
import type { SyncStep } from "./sync-step.ts";
import { ensureObjectTable } from "./tables.ts";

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

export interface Handling {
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

const downloadsOf = perStep(() => ({
  duplicates: 0,
  /** Batches that wait for their turn. */
  waiting: [] as Job[],
  workers: 0,
  /** How many records of an object the server can send at once, where it has failed on more. */
  mostAtOnce: new Map<string, number>(),
}));

/** Returns the ids of the records that the server has sent. */
export async function downloadRecords(
  step: SyncStep,
  requests: readonly ObjectRequest[],
  action: DownloadAction,
  handling?: Handling,
): Promise<string[]> {
  const stored: string[] = [];
  await download(step, batchesFor(step, requests, action), async (reply, { objectName }) => {
    await storeReply(step, objectName, action, reply, stored, handling);
  });
  return stored;
}

/** Asks again for records that the server has left out without reporting them as gone. */
export async function downloadPersistently(
  step: SyncStep,
  requests: readonly ObjectRequest[],
  action: DownloadAction,
): Promise<string[]> {
  const stored: string[] = [];
  let batches = batchesFor(step, requests, action);
  for (let pass = 1; batches.length > 0; pass++) {
    const missing: Batch[] = [];
    const before = stored.length;
    await download(step, batches, async (reply, { objectName, ids }) => {
      const gone = absentFrom(reply, objectName);
      const received = await storeReply(step, objectName, action, reply);
      stored.push(...received);
      const settled = new Set([...gone, ...received]);
      const left = ids.filter((id) => !settled.has(id));
      if (left.length > 0) missing.push({ objectName, ids: left });
    });
    const isHopeless = pass === PASSES || stored.length === before || step._getState("FAILED");
    if (isHopeless && missing.length > 0) {
      step.__onError(`Records that the server does not send: ${missing.flatMap(({ ids }) => ids).join(", ")}`);
      break;
    }
    batches = missing;
  }
  return stored;
}

/** Leaves out the records that the device has. If that can't be read, all are fetched once more. */
export async function missingHere(step: SyncStep, { value, values }: ObjectRequest): Promise<ObjectRequest> {
  const query = sql`SELECT Id FROM ${sqlName(value)} WHERE Id IN (${values})`;
  const here = new Set(await readIds(step, query, { canFail: true }).catch(() => []));
  return { value, values: values.filter((id) => !here.has(id)) };
}

/**
 * Returns the records, and what else the server says about them. If they are too much for its memory, they come in ever
 * smaller parts. Without a record that can't be had even alone, the run fails: sums and uploads would take it for deleted.
 */
export async function fetchRecords(step: SyncStep, objectName: string, ids: string[]): Promise<ServiceData> {
  const replies: (ServerReply | null | undefined)[] = [];
  const fetch = async (part: readonly string[]): Promise<string | undefined> => {
    if (step._getState("FAILED")) return;
    const { answer, refusal } = await tryServer(step, questionFor(objectName, part));
    replies.push(answer);
    // the office may have hidden the object while work on its records waits for upload
    if (!refusal || (part.length === ids.length && !(await askForDescribe(step, objectName)))) return;
    downloadsOf(step).mostAtOnce.set(objectName, Math.min(limitFor(step, objectName), Math.ceil(part.length / 2)));
    return refusal;
  };
  for (const part of batchesOf(ids, limitFor(step, objectName))) {
    await sendInEverSmallerParts(part, fetch, async (id) => {
      const question = { ...questionFor(objectName, [id]), complaint: complaintAbout(objectName, id) };
      replies.push(await askServer(step, question)); // a refusal ends the run
    });
  }
  const parts = replies.map(serviceDataToObject);
  return {
    0: parts.flatMap((part) => part[0] ?? []),
    SAFE_TO_DELETE: parts.flatMap((part) => partsOf(part["SAFE_TO_DELETE"])),
  };
}

/** Stores the records of a reply. Returns their ids, and also adds them to those that are already `stored`. */
export async function storeReply(
  step: SyncStep,
  objectName: string,
  action: DownloadAction,
  reply: ServiceData,
  stored: string[] = [],
  { before, compare = (found) => findConflicts(step, found) }: Handling = {},
): Promise<string[]> {
  const records = recordsIn(reply[0]);
  if (records.length === 0) return [];
  const type = (records.at(-1)!["attributes"] as { type?: string } | undefined)?.type ?? objectName;
  const fetched = step.__shared("TX_FETCH_RECORD_IDS", {});
  const ids = records.map(({ Id }) => String(Id));
  for (const id of ids) fetched[id] = true;
  for (const record of records) delete record["attributes"];

  noteRecordNames(step, records);
  if (action === "insert" || action === "update") {
    await storeRecords(step, type, records);
  } else {
    const others = await withoutOwnCopies(step, type, records);
    await announceNew(step, type, others); // before they are stored, since that removes the time zone from their times
    if (action === "insert.incremental") await addMissingRecords(step, type, others);
    else {
      await noteParts(step, type, ids);
      await storeUnderEdits(step, type, others, true, before?.(ids));
      await compare(others);
    }
  }
  countRecords(step, records, type);
  stored.push(...ids);
  return ids;
}

/** Makes the purge of this run keep these records. */
export function keepFromPurge(step: SyncStep, objectName: string, ids: readonly string[]): void {
  const kept = step.__shared("DO_NOT_PURGE_IDS", {});
  kept[objectName] ??= {};
  for (const id of ids) kept[objectName][id] = true;
}

export function keepAllFromPurge(step: SyncStep, requests: readonly ObjectRequest[]): void {
  for (const { value, values } of requests) keepFromPurge(step, value, values);
}

/** Announces new records on a device that the technician wears. */
async function announceNew(step: SyncStep, objectName: string, records: readonly SyncRecord[]): Promise<void> {
  const service = KLOR.getClient().getServiceInstance("com.tarvonel.client.integration");
  if (!service?.wearable || !(await ensureObjectTable(step, objectName))) return;
  const { values } = await missingHere(step, { value: objectName, values: records.map(({ Id }) => String(Id)) });
  const missing = new Set(values);
  service.notifyNewRecords(
    objectName,
    records.filter(({ Id }) => missing.has(String(Id))),
  );
}

function batchesFor(step: SyncStep, requests: readonly ObjectRequest[] | undefined, action: DownloadAction): Batch[] {
  return (requests ?? []).flatMap(({ value: objectName, values }) => {
    keepFromPurge(step, objectName, values);
    const isInsert = action === "insert" || action === "insert.incremental";
    const ids = isInsert ? newIdsIn(step, values) : values;
    if (isInsert && ids.length > 0) step.__onInfo(`(DC) Download ${ids.length} records of type ${objectName}`);
    return batchesOf(ids, RECORDS_PER_REQUEST).map((batch) => ({ objectName, ids: batch }));
  });
}

async function download(
  step: SyncStep,
  batches: Batch[],
  store: (reply: ServiceData, batch: Batch) => Promise<void>,
): Promise<void> {
  const work = batches.map(
    (batch) =>
      new Promise<void>((resolve, reject) => {
        downloadsOf(step).waiting.push({
          batch,
          store: (reply) => store(reply, batch).then(resolve, reject),
          fail: reject,
        });
      }),
  );
  while (downloadsOf(step).workers < REQUESTS_AT_ONCE && downloadsOf(step).waiting.length > 0) void workOff(step);
  await Promise.all(work);
}

/**
 * Asks for the next batch while the previous one is being written, but for no more: downloads must not outrun the database.
 */
async function workOff(step: SyncStep): Promise<void> {
  const downloads = downloadsOf(step);
  downloads.workers++;
  let writing: Promise<void> | undefined;
  for (let job = downloads.waiting.shift(); job; job = downloads.waiting.shift()) {
    const reply = await fetchRecords(step, job.batch.objectName, job.batch.ids).catch(job.fail);
    await writing;
    if (reply) writing = job.store(reply);
  }
  downloads.workers--;
}

function limitFor(step: SyncStep, objectName: string): number {
  return downloadsOf(step).mostAtOnce.get(objectName) ?? RECORDS_PER_REQUEST;
}

function newIdsIn(step: SyncStep, ids: readonly string[]): string[] {
  const locked = step._getState("IGNORE_OBJECTS") ?? {};
  const fetched = step.__shared("TX_FETCH_RECORD_IDS", {});
  return ids.filter((id) => {
    if (!id || locked[id]) return false;
    if (fetched[id]) reportDuplicate(step, id);
    return !fetched[id];
  });
}

/** Several questions may well name the same record. */
function reportDuplicate(step: SyncStep, id: string): void {
  const count = ++downloadsOf(step).duplicates;
  if (count < REPORTED_DUPLICATES) step.__logger.debug(`Duplicate record Id sent by server: ${id}`);
  if (count === REPORTED_DUPLICATES) step.__logger.debug("Too many duplicate record Ids to report");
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
