/*
 * Uploads the waiting edits of existing records and works the org's answers into the local log.
 * Edits pass through merging, grouping and batching, and each answer then decides what follows.
 * Records that others have changed meanwhile go back to merging, records in use are sent again,
 * and the rest are settled or stay for the next sync. The sent values are noted before each
 * request, since the answer may get lost.
 */
import { isEmpty, NUMBER_TYPES } from "#lib/utils";
import type { Sql } from "#lib/utils/sql";
import { logged } from "#modules/com.tarvonel.client.asterwell.offline.model/src/edits/own-log";
import { SyncData } from "#modules/com.tarvonel.client.asterwell.offline.model/src/edits/sync-data";
import { changeInFerrodesk } from "#modules/com.tarvonel.client.asterwell.offline.model/src/ferrodesk";
import { ORGS_OWN_FIELDS, objectOf } from "#modules/com.tarvonel.client.asterwell.offline.model/src/records";
import { rebaseOn } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice/other-application";
import { batchesOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/batches";
import { TIMES } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/mapping/typed-values";
import { groupsOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/groups";
import type { DescribedField } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/describes";
import { runAsOne } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import { deleteFrom, update } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { sendInEverSmallerParts } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/ever-smaller-parts";
import { notingMoved } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/moved-machines";
import type { SyncRun } from "../sync-run.ts";
import { CHANGED_SINCE, notingRefusal } from "./conflicts.ts";
import { type Change, mergeWithOrg } from "./merged-changes.ts";
import { basingOnSent, forgettingEarlier, notingSent } from "./sent-values.ts";
import { AT_ONCE, readWaiting, valueForOrg, type WaitingChange } from "./waiting-changes.ts";

/** Empty fields of these types are sent as null, since the org refuses an empty text. */
const NO_TEXTS = [...NUMBER_TYPES, ...TIMES, "reference"];

interface Status {
  success: boolean;
  recId: string;
  message?: string;
}

/**
 * Sends the technician's changes to existing records. First, the org's current versions are read and merged. If others change a
 * record after that, the org objects, and the record is merged again.
 */
export async function sendChanges(sync: SyncRun): Promise<void> {
  const isReady = ({ localReferences }: WaitingChange) => localReferences.length === 0;
  const waiting = await readWaiting(sync, "update");
  // A change that still refers to a local id can't be sent, as the org doesn't know that id. It
  // counts as conflicted for this run and its log entry stays.
  sync.state.conflicted.push(...waiting.filter((change) => !isReady(change)).map(({ Id }) => Id));
  await mergeAndSend(sync, waiting.filter(isReady));
}

/**
 * Stores the notes of the merge before anything is sent. The empty case also ends the round trip
 * from `takeAnswer`, which calls this again with whatever the org objected to.
 */
async function mergeAndSend(sync: SyncRun, changes: readonly Change[]): Promise<void> {
  if (changes.length === 0) return;
  const { undisputed, notes } = await mergeWithOrg(sync, changes);
  await settle(notes);
  await send(sync, undisputed);
}

async function send(sync: SyncRun, changes: readonly Change[]): Promise<void> {
  // A request names one object and one timestamp, and `sendBatch` takes both from its first
  // change. So changes may share a batch only if both are equal: two machines read until 10 and
  // one read until 20 make two requests.
  const groups = groupsOf(changes, ({ objectName, until }) => `${objectName} ${until}`);
  for (const group of groups.values()) for (const batch of batchesOf(group, AT_ONCE)) await sendBatch(sync, batch);
}

function sendBatch(sync: SyncRun, batch: readonly Change[]): Promise<void> {
  // A refusal of the whole request is returned, so that smaller parts can be tried. A change
  // refused on its own is given a failed status like one from the org, so `takeAnswer` treats both
  // alike.
  return sendInEverSmallerParts(
    batch,
    async (part) => {
      const { objectName, until: lastSyncTimestamp } = part[0]!;
      const records = part.map((change) => toSend(sync, change));
      // Has to come before the request. If the org saves the values but its answer is lost, the
      // next comparison can still tell them from other people's changes.
      await runAsOne(part.map(({ Id, changedAt, edits }) => notingSent(Id, changedAt, edits?.mine ?? {})));
      const question = { lastSyncTimestamp, updateRecordsList: [{ objectName, records }] };
      const { answer, refusal } = await sync.offer<{ recordsStatus?: Record<string, Status> }>(
        "updateRecords",
        question,
      );
      // An answer without `recordsStatus` gives an empty list: nothing is settled, and the changes
      // stay in the log.
      if (answer) await takeAnswer(sync, part, Object.values(answer.recordsStatus ?? {}));
      return refusal;
    },
    (change, message) => takeAnswer(sync, [change], [{ success: false, recId: change.Id, message }]),
  );
}

async function takeAnswer(sync: SyncRun, batch: readonly Change[], answered: readonly Status[]): Promise<void> {
  const statuses = new Map(answered.map((status) => [status.recId, status]));
  // An objection isn't noted as a refusal, since merging again may resolve it. Both groups are
  // taken out of `others` for that reason.
  const objected = batch.filter(({ Id }) => statuses.get(Id)?.message === CHANGED_SINCE);
  const inUse = batch.filter(({ Id }) => sync.wasInUse(Id, statuses.get(Id)?.message));
  const others = batch.filter((change) => !objected.includes(change) && !inUse.includes(change));
  // changes without an answer stay for the next sync
  await settle(others.flatMap((change) => settling(change, statuses.get(change.Id))));
  const accepted = others.filter(({ Id }) => statuses.get(Id)?.success);
  await changeInFerrodesk(
    accepted.flatMap(({ Id, objectName, edits }) => (edits ? rebaseOn(objectName, Id, edits) : [])),
  );
  // Sent again without merging, whereas the objected changes below first need the org's newer
  // version.
  await send(sync, inUse);
  await mergeAndSend(sync, objected);
}

async function settle(statements: readonly Sql[]): Promise<void> {
  if (statements.length > 0) await SyncData.inTurn(() => runAsOne(statements));
}

/** Only sends the fields that the technician has changed, so that other people's changes stay. */
function toSend(sync: SyncRun, { objectName, record, edits }: WaitingChange): { Id: string } {
  // Without recorded edits, all fields that may be updated are sent, except the org's own. With
  // edits, a field must also be in `edits.base`: if that holds just `Name`, only `Name` goes out.
  const fields = sync.describe(objectName).fields.filter(({ name, updateable }) => {
    return updateable && !ORGS_OWN_FIELDS.includes(name) && (!edits || name in edits.base);
  });
  const isEmptied = ({ name, type }: DescribedField) => NO_TEXTS.includes(type ?? "") && isEmpty(record[name]);
  const values = fields.map((field) => [field.name, isEmptied(field) ? null : valueForOrg(record, field)]);
  return { attributes: { type: objectName }, Id: record.Id, ...Object.fromEntries(values) };
}

/** Removes the entry of a change that the org has accepted. A later change has another time, so its entry stays. */
function settling({ Id, objectName, changedAt, hidden, edits, record }: WaitingChange, status?: Status): Sql[] {
  if (!status) return [];
  if (!status.success) return [notingRefusal(Id, objectName, status.message ?? "")];
  // Both values have to match. If the technician typed on while the request was under way,
  // `changedAt` is no longer the entry's time, and the statements below leave the newer entry
  // alone.
  const entry = { Id, LastModifiedDate: changedAt };
  // Edits of hidden fields weren't sent. If there are some, the entry is cut down to them instead
  // of being deleted, so they wait until the fields are shown again.
  const isAllSent = Object.keys(hidden).length === 0;
  return [
    isAllSent ? deleteFrom<string>("ClientSyncLog", entry) : update<string>("ClientSyncLog", logged(hidden), entry),
    ...basingOnSent(Id, edits?.mine ?? {}),
    forgettingEarlier(Id, changedAt),
    deleteFrom("ClientSyncConflict", { Id }),
    ...(objectName === objectOf("IB") ? notingMoved([{ ...(edits?.mine ?? record), Id }]) : []),
  ];
}
