/** Merges the edits that wait for upload with the server's records. */
import { packageName } from "#lib/utils";
import type { Sql } from "#lib/utils/sql";
import {
  answersField,
  notesInChecklists,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/fields/checklist-answers";
import { isFollowingTime } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/fields/event-fields";
import { readingsField } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/fields/machine-readings";
import { noteOwnForm } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/writing/disputes";
import { shareFields } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/describes";
import { getTableForId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/object-maps";
import type { FieldValues } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import {
  type ComputedFields,
  readComputedFields,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/computed-fields";
import { COUNTED, countedIn } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/counted-fields";
import { readKnownToExplorer } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/explorer-copies";
import {
  type Edit,
  isSame,
  type Kind,
  merge,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/merge";
import {
  kindsOfLinks,
  type Part,
  readParts,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/part-links";
import { UNSENT_IDS_OF_APPLICATION } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/unsent-work";
import type { SyncRecord } from "./described-records.ts";
import { runSql } from "./device-requests.ts";
import { closeQuestions, mergeEdits } from "./merged-edits.ts";
import { perStep } from "./per-step.ts";
import type { DownloadAction, ObjectRequest } from "./record-downloads.ts";
import { storeUnderEdits } from "./record-writes.ts";
import type { SyncStep } from "./sync-step.ts";
import { columnsOf, isTableInDatabase } from "./tables.ts";

/** What this run knows about the server's version of a record. */
export interface ServerCopy {
  /**
   * The server's record before the technician's changes went up. Only set if the technician may have to decide about the
   * record.
   */
  held?: SyncRecord;
  /** The changed values that the server has taken. */
  sent?: SyncRecord;
  /** What the server has made of these values, as the record first came back. Later versions may hold others' changes. */
  answer?: SyncRecord;
  /** Set if others have changed values that formulas fill in here. */
  isComputedElsewhere?: boolean;
}

declare module "../api.ts" {
  interface RunState {
    /** By the ids of records. */
    AT_SERVER?: Record<string, ServerCopy>;
  }
}

/** Edited machines, as the device had them before others' changes arrived. */
const partsOf = perStep(() => new Map<string, Part>());

/**
 * Downloads the technician's new records after they have gone up. Edits that were made meanwhile continue from the values
 * that the server has filled in. Others may have changed a record already, because an earlier run had sent it, or because
 * they were quicker than the server's answer: then the technician has to decide. Returns the records that the server has
 * sent.
 */
export async function refreshRecords(
  step: SyncStep,
  requests: readonly ObjectRequest[],
  action: DownloadAction = "update.incremental",
  { wereKnown = new Set() }: { wereKnown?: ReadonlySet<unknown> } = {},
): Promise<SyncRecord[]> {
  const received: SyncRecord[] = [];
  const user = step._getUserId();
  const isShared = ({ Id, LastModifiedById }: SyncRecord) =>
    wereKnown.has(Id) || Boolean(user && LastModifiedById && LastModifiedById !== user);
  const compare = async (records: SyncRecord[]) => {
    received.push(...records);
    await findConflicts(
      step,
      records.filter(({ Id }) => wereKnown.has(Id)),
      { areOnTheirWay: true },
    );
    await findConflicts(
      step,
      records.filter((record) => !wereKnown.has(record["Id"]) && isShared(record)),
    );
    const own = records.filter((record) => !isShared(record));
    await beginEditsAt(own);
    // otherwise the page that created the record would mistake values from the office's rules for somebody else's change
    for (const record of own) noteOwnForm(record);
  };
  await step._commonSyncObjectRecords(requests, action, { compare });
  return received;
}

/** Called before records are stored, since others may have put a part into another machine. */
export async function noteParts(step: SyncStep, objectName: string, recordIds: readonly string[]): Promise<void> {
  if (objectName !== packageName("Installed_Product__c") || !isTableInDatabase(objectName)) return;
  // the technician may not see what machines are part of
  if (!(await columnsOf(step, objectName))[packageName("Parent__c")]) return;
  const read = <Row extends object>(query: Sql) => runSql<Row>(step, query);
  const parts = await readParts({ read, unsent: UNSENT_IDS_OF_APPLICATION }, recordIds);
  for (const [id, part] of parts) partsOf(step).set(id, part);
}

/**
 * Merges others' changes of these records with the edits that wait for upload, and asks the technician if the two contradict
 * each other. Returns the ids of edited records for which the server had news. With `areOnTheirWay`, the server may already
 * have any of the edits.
 */
export async function findConflicts(
  step: SyncStep,
  records: SyncRecord[],
  { areOnTheirWay = false } = {},
): Promise<string[]> {
  const answers = new Map(records.map((record) => [record, answerIn(step, record)]));
  const computed = await readComputedFields();
  const fields = await shareFields(getTableForId(String(records[0]?.["Id"])) ?? "");
  const ofServer = fields.flatMap(({ name, calculated }) => (calculated ? name : []));
  const inExplorer = await readKnownToExplorer(records.map(({ Id }) => String(Id)));
  const mergeRecord = (edits: Edit[], record: SyncRecord) => {
    const id = String(record["Id"]);
    const gone = [answers.get(record)!, ...(inExplorer.get(id) ?? [])].map((mine) => ({ base: {}, mine }));
    const arrived = areOnTheirWay ? edits.flatMap(versionsOf) : [];
    const kinds = { ...kindsIn(record, computed, ofServer), ...kindsOfLinks(edits, record, partsOf(step).get(id)) };
    const merged = merge([...edits, ...arrived, ...gone], record, kinds);
    const disputed = Object.keys(merged.disputed);
    if (disputed.length > 0) step.__logger.warning(`Others have changed ${disputed} of ${id}, too`);
    else if (merged.isComputedElsewhere) noteAtServer(step, id, { isComputedElsewhere: true });
    return merged;
  };
  const { edited, news } = await mergeEdits(records, mergeRecord);
  const closed = await closeQuestions(step, edited);
  // while a record is in dispute, the device doesn't take what others type into its other fields
  const settled = records.filter(({ Id }) => closed.includes(String(Id)));
  for (const record of settled) await storeUnderEdits(step, getTableForId(String(record["Id"]))!, record);
  await mergeEdits(settled, mergeRecord);
  return news;
}

/**
 * Makes edits that wait for upload continue from values that the server has got from the technician. With `isWhole`, fields
 * that a record lacks are empty at the server.
 */
export async function beginEditsAt(records: readonly SyncRecord[], { isWhole = false } = {}): Promise<void> {
  await mergeEdits(records, (edits, record) => {
    const empty = Object.fromEntries(edits.flatMap(({ base }) => Object.keys(base).map((field) => [field, ""])));
    const mine = withNumbers(isWhole ? { ...empty, ...record } : record, edits);
    return merge([...edits, { base: {}, mine }], mine);
  });
}

export function noteAtServer(step: SyncStep, id: string, note: ServerCopy): void {
  const copies = step.__shared("AT_SERVER", {});
  copies[id] = { ...copies[id], ...note };
}

/**
 * Returns what the server has made of the values that it has taken: it may cut off blanks, round numbers, or apply the
 * office's rules. None of that is somebody else's change. An open page is also told of other fields that these rules have
 * filled.
 */
function answerIn(step: SyncStep, record: SyncRecord): FieldValues {
  const id = String(record["Id"]);
  const copy = step._getState("AT_SERVER")?.[id];
  if (!copy?.held && !copy?.sent) return {};
  if (!copy.answer) {
    const isOwn = record["LastModifiedById"] === step._getUserId(); // otherwise somebody has already changed it again
    copy.answer = isOwn ? answerTo(copy, record) : {};
    noteOwnForm({ ...copy.answer, Id: id, LastModifiedDate: record["LastModifiedDate"] });
  }
  const { answer, sent = {} } = copy;
  return Object.fromEntries(Object.entries(answer).filter(([field]) => field in sent));
}

/**
 * The values that the server may have while an edit is on its way: those from before the edit, or those after it. Counts are
 * never sent with it.
 */
function versionsOf({ base, mine }: Edit): Edit[] {
  const isTyped = ([field]: [string, unknown]) => field !== COUNTED && !countedIn(base).includes(field);
  return [base, mine].map((values) => {
    return { base: {}, mine: Object.fromEntries(Object.entries(values).filter(isTyped)), isOnItsWay: true };
  });
}

/** Turns texts back into numbers. A 12 that was sent as "12.0" would otherwise look like somebody else's change. */
function withNumbers(record: SyncRecord, edits: readonly Edit[]): SyncRecord {
  const isNumber = (field: string) =>
    edits.some(({ base, mine }) => typeof base[field] === "number" || typeof mine[field] === "number");
  const numbers = Object.entries(record).filter(
    ([field, value]) => value && isNumber(field) && Number.isFinite(+value),
  );
  return { ...record, ...Object.fromEntries(numbers.map(([field, value]) => [field, Number(value)])) };
}

/**
 * The fields that the server has taken from the technician, or filled in itself. Sent values that it already had may be
 * somebody else's.
 */
function answerTo({ held, sent = {} }: ServerCopy, record: SyncRecord): SyncRecord {
  const isSent = (field: string) => field in sent && !(held && isSame(sent[field], held[field]));
  const isFilled = (field: string) => held && !isSame(held[field], record[field]);
  return Object.fromEntries(Object.entries(record).filter(([field]) => isSent(field) || isFilled(field)));
}

/** Nobody has to decide about fields that the server computes itself, even if the device has worked them out meanwhile. */
function kindsIn(
  record: SyncRecord,
  computed: readonly ComputedFields[],
  ofServer: readonly string[],
): Record<string, Kind> {
  const { values = {} } = computed.find(({ recordId }) => recordId === record["Id"]) ?? {};
  const objectName = getTableForId(String(record["Id"])) ?? "";
  const kinds: [readonly string[], Kind][] = [
    [Object.keys(record).filter((field) => isFollowingTime(objectName, field)), "noted"],
    [ofServer, "noted"],
    [Object.keys(values), "computed"],
    [answersField() in record ? notesInChecklists() : [], "noted"],
    [[answersField()], "answered"],
    [[readingsField()], "measured"],
  ];
  return Object.fromEntries(kinds.flatMap(([fields, kind]) => fields.map((field) => [field, kind])));
}
