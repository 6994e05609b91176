import { isEmpty, NUMBER_TYPES } from "#lib/utils";
import {
  ORGS_OWN_FIELDS,
  objectOf,
  type StoredRecord,
} from "#modules/com.tarvonel.client.asterwell.offline.model/src/records";
import { logged } from "#modules/com.tarvonel.client.asterwell.offline.model/src/utils/own-log";
import { SyncData } from "#modules/com.tarvonel.client.asterwell.offline.model/src/utils/sync-data";
import { batchesOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/batches";
import { groupsOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/groups";
import { TIMES } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/typed-values";
import type { DescribedField } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/describes";
import { runAsOne } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import { deleteFrom, update } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { sendInEverSmallerParts } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/ever-smaller-parts";
import { notingMoved } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/moved-machines";
import type { SyncRun } from "../sync-run.ts";
import { CHANGED_SINCE, refusal } from "./conflicts.ts";
import { readLeftAlone } from "./left-alone.ts";
import { rememberSent } from "./sent-values.ts";
import { findUndisputedVersions } from "./undisputed-versions.ts";
import { AT_ONCE, readDisputed, readWaiting, valueForOrg, type WaitingChange } from "./waiting-changes.ts";

/** The org takes no empty text for one of these. */
const NO_TEXTS = [...NUMBER_TYPES, ...TIMES, "reference"];

interface Status {
  success: boolean;
  recId: string;
  message?: string;
}

/** Sends what the technician has changed in known records. The org tells whether others have changed them since the last sync. */
export async function sendChanges(sync: SyncRun, lastSync: string): Promise<void> {
  const isReady = ({ localReferences }: WaitingChange) => localReferences.length === 0;
  const waiting = await readWaiting(sync, "update");
  sync.state.conflicted.push(...waiting.filter((change) => !isReady(change)).map(({ Id }) => Id));
  const leftAlone = await readLeftAlone();
  const known = waiting.filter(isReady).map((change) => {
    return { ...change, until: knownUntil(change.record, leftAlone.get(change.Id) ?? lastSync) };
  });
  // others may have taken their value back since, and an earlier version asked wherever they had changed anything
  const disputed = (await readDisputed(sync)).filter(isReady).map((change) => ({ ...change, until: lastSync }));
  await sendKnown(sync, [...known, ...(await findUndisputed(sync, disputed))]);
}

interface Known extends WaitingChange {
  /** What others have changed before that is nothing to argue about. */
  until: string;
}

async function sendKnown(sync: SyncRun, known: readonly Known[]): Promise<void> {
  const groups = groupsOf(known, ({ objectName, until }) => `${objectName} ${until}`);
  for (const changes of groups.values()) for (const batch of batchesOf(changes, AT_ONCE)) await send(sync, batch);
}

function send(sync: SyncRun, batch: readonly Known[]): Promise<void> {
  return sendInEverSmallerParts(
    batch,
    async (part) => {
      const { objectName, until: lastSyncTimestamp } = part[0]!;
      const records = part.map((change) => toSend(sync, change));
      await runAsOne(part.map(({ Id, changedAt, edits }) => rememberSent(Id, changedAt, edits?.mine ?? {})));
      const question = { lastSyncTimestamp, updateRecordsList: [{ objectName, records }] };
      const { answer, refusal } = await sync.offer<{ recordsStatus?: Record<string, Status> }>(
        "updateRecords",
        question,
      );
      if (answer) await takeAnswer(sync, part, Object.values(answer.recordsStatus ?? {}));
      return refusal;
    },
    (change, message) => takeAnswer(sync, [change], [{ success: false, recId: change.Id, message }]),
  );
}

async function takeAnswer(sync: SyncRun, batch: readonly Known[], answered: readonly Status[]): Promise<void> {
  const statuses = new Map(answered.map((status) => [status.recId, status]));
  const wasInUse = ({ success, recId, message }: Status) => !success && sync.wasInUse(recId, message);
  const again = batch.filter(({ Id }) => statuses.has(Id) && wasInUse(statuses.get(Id)!));
  // the org looks at the record's time alone, and tells of a conflict also where others have changed other fields
  const disputed = batch.filter(({ Id }) => statuses.get(Id)?.message === CHANGED_SINCE);
  const undisputed = await findUndisputed(sync, disputed);
  const isNews = ({ until }: Known) => until !== batch[0]!.until; // else the org would object for ever
  const known = [...undisputed.filter(isNews), ...again];
  const others = batch.filter((sent) => !known.some(({ Id }) => Id === sent.Id));
  const settled = others.flatMap((change) => settling(change, statuses.get(change.Id)));
  if (settled.length > 0) await SyncData.inTurn(() => runAsOne(settled)); // the rest goes with the next sync
  await sendKnown(sync, known);
}

async function findUndisputed(sync: SyncRun, changes: readonly Known[]): Promise<Known[]> {
  const versions = await findUndisputedVersions(sync, changes);
  return changes.flatMap((change) => {
    const version = versions.get(change.Id);
    return version ? { ...change, until: knownUntil(version, change.until) } : [];
  });
}

/** What others had changed before the device got the record is nothing to argue about. The org dates to the second. */
function knownUntil(record: StoredRecord, lastSync: string): string {
  const changed = Date.parse(valueForOrg(record, { name: "LastModifiedDate", type: "datetime" }));
  return changed + 1000 > Date.parse(lastSync) ? new Date(changed + 1000).toISOString() : lastSync;
}

/** Fields that the technician hasn't touched are left to those who have. */
function toSend(sync: SyncRun, { objectName, record, edits }: WaitingChange): { Id: string } {
  const fields = sync.describe(objectName).fields.filter(({ name, updateable }) => {
    return updateable && !ORGS_OWN_FIELDS.includes(name) && (!edits || name in edits.base);
  });
  const isEmptied = ({ name, type }: DescribedField) => NO_TEXTS.includes(type ?? "") && isEmpty(record[name]);
  const values = fields.map((field) => [field.name, isEmptied(field) ? null : valueForOrg(record, field)]);
  return { attributes: { type: objectName }, Id: record.Id, ...Object.fromEntries(values) };
}

/** What was typed since it was sent goes with the next sync. */
function settling({ Id, objectName, changedAt, hidden, edits, record }: WaitingChange, status?: Status): string[] {
  if (!status) return [];
  if (!status.success) return [refusal(Id, objectName, status.message ?? "")];
  const entry = { Id, LastModifiedDate: changedAt };
  const isAllSent = Object.keys(hidden).length === 0;
  return [
    isAllSent ? deleteFrom<string>("ClientSyncLog", entry) : update<string>("ClientSyncLog", logged(hidden), entry),
    deleteFrom("ClientSyncConflict", { Id }),
    ...(objectName === objectOf("IB") ? notingMoved([{ ...(edits?.mine ?? record), Id }]) : []),
  ];
}
