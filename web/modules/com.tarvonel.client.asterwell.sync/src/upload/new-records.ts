import { isEmpty, packageName } from "#lib/utils";
import { type Sql, sql } from "#lib/utils/sql";
import { changeLog } from "#modules/com.tarvonel.client.asterwell.offline.model/src/edits/change-log";
import { caching } from "#modules/com.tarvonel.client.asterwell.offline.model/src/edits/own-cache";
import { SyncData } from "#modules/com.tarvonel.client.asterwell.offline.model/src/edits/sync-data";
import { RequestFailed } from "#modules/com.tarvonel.client.asterwell.offline.model/src/org/http";
import type { SyncState } from "#modules/com.tarvonel.client.asterwell.offline.model/src/sync-service";
import { toStoredValues } from "#modules/com.tarvonel.client.offline.sal.model/src/sqlschema";
import type { ObjectDescribe } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/describes";
import { execQuery, runAsOne } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import { conditionsFor } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query-literal";
import { selectFrom } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { lossOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/closed-fields";
import { sendInEverSmallerParts } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/ever-smaller-parts";
import { notingMade } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/moved-machines";
import { ownerOfPlaced } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/placed-machines";
import { askDescribe, isHidden } from "../describes.ts";
import type { SyncRun } from "../sync-run.ts";
import { notingRefusal } from "./conflicts.ts";
import { draftStatements, joiningStatements, replacingStatements, type TakenRecord } from "./new-ids.ts";
import { basingOnSent, notingSent, renamingSent } from "./sent-values.ts";
import { type Attempt, findTaken, notingAttempt, readAttempt, readBeginning, type SentRecord } from "./unanswered.ts";
import { AT_ONCE, readWaiting, sentObjects, valueForOrg, type WaitingChange } from "./waiting-changes.ts";

interface Status {
  success: boolean;
  recId?: string;
  /** The record that the status belongs to, if the org says so. Otherwise, it is the record at the same position. */
  localId?: string;
  message?: string;
}

interface Answered {
  record: SentRecord;
  /** Missing if the org has refused the record. */
  serverId?: string;
  message?: string;
}

/** How often records are sent if the org doesn't answer. */
const ATTEMPTS = 3;

/**
 * Sends new records, each after those that it refers to. Given `wanted` ids, sends only these records and those that they need.
 * Records that can't be sent yet wait for the next sync.
 */
export async function sendNewRecords(sync: SyncRun, wanted: readonly string[] = []): Promise<void> {
  let failures = 0;
  for (;;) {
    const attempt = (await readRepeatable(sync)) ?? (await beginAttempt(sync, wanted));
    if (!attempt) return;
    try {
      await deliver(sync, attempt);
    } catch (error) {
      if (!(error instanceof RequestFailed) || ++failures === ATTEMPTS) throw error;
    }
  }
}

/**
 * Called before a download. Otherwise, new records that the org accepted without the device getting the answer would be
 * downloaded, and be on the device twice.
 */
export async function settleNewRecords(sync: SyncRun): Promise<void> {
  await sync.readDescribes();
  const attempt = await readRepeatable(sync);
  if (attempt) await deliver(sync, attempt);
}

/** An earlier attempt that got no answer, if it can be repeated. If it can't, its records are searched for in the org. */
async function readRepeatable(sync: SyncRun): Promise<Attempt | undefined> {
  const attempt = await readAttempt();
  if (!attempt || attempt.canBeRepeated) return attempt;
  await takeOver(sync, { ...attempt, records: [] }, await findTaken(sync, attempt));
  return undefined;
}

/** Prepares the next records that can be sent. Undefined if there are none. */
async function beginAttempt(sync: SyncRun, wanted: readonly string[]): Promise<Attempt | undefined> {
  const readUnsent = async () => {
    const waiting = (await readWaiting(sync, "insert")).filter(({ Id }) => !sync.refused.has(Id));
    return wanted.length > 0 ? withNeeded(waiting, wanted) : waiting;
  };
  const unsent = await readUnsent();
  const objectName = sentObjects().find((name) => unsent.some((change) => canGo(change, name)));
  if (!objectName) {
    sync.state.conflicted.push(...unsent.map(({ Id }) => Id), ...sync.refused);
    return undefined;
  }
  const beginning = await readBeginning(sync, objectName);
  const unseen = await unseenOwners(sync, unsent);
  const now = await describeNow(sync, objectName);
  return SyncData.inTurn(async () => {
    const batch = (await readUnsent()).filter((change) => canGo(change, objectName)).slice(0, AT_ONCE);
    const attempt = { ...beginning, records: batch.map((change) => toSend(sync, change, unseen, now)) };
    const sent = attempt.records.map(({ localId, changedAt, values }) => {
      return notingSent(localId, changedAt, toStoredValues(objectName, { ...values }));
    });
    await runAsOne([notingAttempt(attempt), ...sent]); // from here on, these records can't be deleted
    return attempt;
  });
}

function canGo({ objectName, localReferences }: WaitingChange, wanted: string): boolean {
  return objectName === wanted && localReferences.length === 0;
}

function withNeeded(waiting: readonly WaitingChange[], wanted: readonly string[]): WaitingChange[] {
  const needed = new Set(wanted);
  for (const id of needed) {
    const change = waiting.find(({ Id }) => Id === id);
    for (const reference of change?.localReferences ?? []) needed.add(reference); // added ids are visited by the same loop
  }
  return waiting.filter(({ Id }) => needed.has(Id));
}

/**
 * Customers that the technician may not see, and whose machines the org has refused. These machines are sent without the
 * customer.
 */
async function unseenOwners(sync: SyncRun, unsent: readonly WaitingChange[]): Promise<Set<string>> {
  const refused = await execQuery<{ Id: string }>({
    query: sql`SELECT Id FROM ClientSyncConflict WHERE Type = 'error'`,
  });
  const isRefused = (id: string) => refused.some(({ Id }) => Id === id);
  const owners = new Set(unsent.flatMap(({ Id, record }) => (isRefused(Id) && ownerOfPlaced(record)) || []));
  for (const condition of conditionsFor("Id", [...owners])) {
    const seen = await sync.http.findAllowed<{ Id: string }>(`SELECT Id FROM Account WHERE ${condition}`);
    for (const { Id } of seen) owners.delete(Id);
  }
  return owners;
}

/** The org refuses records with fields that the office has hidden or removed since the last configuration sync. */
async function describeNow(sync: SyncRun, objectName: string): Promise<ObjectDescribe> {
  const describe = await askDescribe(sync.http, objectName);
  return isHidden(describe) ? sync.describe(objectName) : describe; // the org refuses records of a hidden object anyway
}

/**
 * Fields that the technician hasn't filled are left out, so that the org sets their default values: a box may start out ticked.
 * Values in fields that the office has since made read-only or hidden are kept as a change to the record, to be sent later.
 */
function toSend(
  sync: SyncRun,
  { Id: localId, objectName, changedAt, record, edits, hidden }: WaitingChange,
  unseen: ReadonlySet<string>,
  now: ObjectDescribe,
): SentRecord {
  const { fields, recordTypeInfos } = sync.describe(objectName);
  // the org refuses a record type that the office has removed, but chooses one itself if none is given
  const isRemoved = (name: string) =>
    name === "RecordTypeId" && !recordTypeInfos.some(({ recordTypeId }) => recordTypeId === record[name]);
  const isUnseen = (name: string) => name === packageName("Company__c") && unseen.has(ownerOfPlaced(record));
  const openNow = new Set(now.fields.flatMap(({ name, createable }) => (createable ? name : [])));
  const open = fields.filter(({ name, createable }) => createable && openNow.has(name));
  const filled = open.filter(({ name }) => !isEmpty(record[name]) && !isRemoved(name) && !isUnseen(name));
  const values = Object.fromEntries(filled.map((field) => [field.name, valueForOrg(record, field)]));
  const left = Object.entries({ ...edits?.base, ...hidden }).filter(
    ([name]) => !isEmpty(record[name]) && !open.some((field) => field.name === name),
  );
  if (left.length === 0) return { localId, changedAt, values };
  const closed = now.fields.filter(({ name, updateable }) => !updateable && left.some(([typed]) => typed === name));
  const loss = closed.length > 0 ? lossOf(closed, record) : undefined;
  return { localId, changedAt, values, left: Object.fromEntries(left), loss };
}

async function deliver(sync: SyncRun, attempt: Attempt): Promise<void> {
  let left = attempt.records;
  const take = async (answered: readonly Answered[]) => {
    left = left.filter((record) => !answered.some((each) => each.record === record));
    await takeAnswer(sync, { ...attempt, records: left }, answered);
  };
  await sendInEverSmallerParts(
    attempt.records,
    async (records) => {
      const { answered, refusal } = await send(sync, { ...attempt, records });
      if (answered) await take(answered);
      return refusal;
    },
    async (record, message) => {
      // the org may have the record all the same, from an earlier request whose answer was lost
      const isKnown = attempt.canBeRepeated && attempt.since;
      const [taken] = isKnown ? await findTaken(sync, { ...attempt, records: [record] }) : [];
      await take([{ record, serverId: taken?.serverId, message }]);
    },
  );
}

async function send(
  sync: SyncRun,
  { objectName: type, records: sent, canBeRepeated }: Attempt,
): Promise<{ answered?: Answered[]; refusal?: string }> {
  const records = sent.map(({ localId, values }) => ({
    attributes: { type, ...(canBeRepeated && { localId }) },
    ...values,
  }));
  const throws = canBeRepeated ? "broken off" : "unheard"; // a request that can't be repeated is only sent once
  const { answer, refusal } = await sync.offer<{ recordsStatus?: Status[] }>("insertRecords", { records }, throws);
  if (refusal !== undefined) return { refusal };
  const statuses = new Map(answer?.recordsStatus?.map((status, at) => [status.localId ?? sent[at]?.localId, status]));
  const answered = sent.flatMap((record) => {
    const { success, recId, message } = statuses.get(record.localId) ?? { success: true };
    return success && !recId ? [] : { record, serverId: success ? recId : undefined, message };
  });
  if (answered.length === sent.length) return { answered };
  throw new RequestFailed("busy", "The org has not answered for each new record");
}

async function takeAnswer(sync: SyncRun, left: Attempt, answered: readonly Answered[]): Promise<void> {
  const taken = answered.flatMap(({ record, serverId }) => (serverId ? { ...record, serverId } : []));
  const refused = answered.filter(({ record, serverId, message }) => {
    return !serverId && !sync.wasInUse(record.localId, message);
  });
  const refusals = refused.map(({ record, message = "" }) => notingRefusal(record.localId, left.objectName, message));
  await takeOver(sync, left, taken, refusals);
  for (const { record } of refused) sync.refused.add(record.localId);
}

async function takeOver(
  sync: SyncRun,
  left: Attempt,
  taken: readonly TakenRecord[],
  also: readonly Sql[] = [],
): Promise<void> {
  await SyncData.inTurn(async () => {
    for (const { localId, serverId } of taken) changeLog().addOpenRecordRemoteId(localId, serverId);
    const joining = await joiningStatements(left.objectName, taken);
    const drafts = await draftStatements(taken);
    const replacing = replacingStatements(sync, left.objectName, taken);
    const made = left.objectName === packageName("Installed_Product__c") ? taken : [];
    const notes = [...taken.flatMap(remembering), ...notingMade(made.map(({ serverId }) => serverId))];
    const basing = taken.flatMap(({ localId, values }) =>
      basingOnSent(localId, toStoredValues(left.objectName, { ...values }), { isWhole: true }),
    );
    await runAsOne([...basing, ...joining, ...replacing, ...drafts, ...notes, ...also, notingAttempt(left)]);
  });
  sync.state.insertRecordsMap.push(...taken.map(({ localId, serverId: remoteId }) => ({ localId, remoteId })));
}

/** Ferrodesk may ask for a record long after it was sent, so its new id is remembered. */
function remembering({ localId, serverId }: TakenRecord): Sql[] {
  return [caching(`SentRecord.${localId}`, serverId), renamingSent(localId, serverId)];
}

export async function readSentEarlier(recordIds: readonly string[]): Promise<SyncState["insertRecordsMap"]> {
  const query = selectFrom<string>("ClientCache", { Key: recordIds.map((id) => `SentRecord.${id}`) });
  const rows = await execQuery<{ Key: string; Value: string }>({ query });
  return rows.map(({ Key, Value }) => ({ localId: Key.replace("SentRecord.", ""), remoteId: Value }));
}
