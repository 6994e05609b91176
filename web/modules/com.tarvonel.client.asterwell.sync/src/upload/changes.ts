import { isEmpty, NUMBER_TYPES } from "#lib/utils";
import {
  ORGS_OWN_FIELDS,
  objectOf,
  type StoredRecord,
} from "#modules/com.tarvonel.client.asterwell.offline.model/src/records";
import { editsIn, logged } from "#modules/com.tarvonel.client.asterwell.offline.model/src/utils/own-log";
import { SyncData } from "#modules/com.tarvonel.client.asterwell.offline.model/src/utils/sync-data";
import { toStoredValues } from "#modules/com.tarvonel.client.offline.sal.model/src/sqlschema";
import { batchesOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/batches";
import { groupsOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/groups";
import { TIMES } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/typed-values";
import type { DescribedField } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/describes";
import { runAsOne } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import { conditionsFor } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query-literal";
import { deleteFrom, update } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import type { FieldValues } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import { sendInEverSmallerParts } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/ever-smaller-parts";
import { merge } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/merge";
import { notingMoved } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/moved-machines";
import type { SyncRun } from "../sync-run.ts";
import { CHANGED_SINCE, dispute, refusal, yielding } from "./conflicts.ts";
import { readSent, rememberSent } from "./sent-values.ts";
import { AT_ONCE, readWaiting, valueForOrg, type WaitingChange } from "./waiting-changes.ts";

/** The org takes no empty text for one of these. */
const NO_TEXTS = [...NUMBER_TYPES, ...TIMES, "reference"];

interface Status {
  success: boolean;
  recId: string;
  message?: string;
}

interface Change extends WaitingChange {
  /** What others have changed before that is nothing to argue about. */
  until?: string;
}

type Version = StoredRecord & { LastModifiedDate: string };

/**
 * Sends what the technician has changed in known records. First it looks what the org has there now, and merges that. Where others
 * change a record after that look, the org objects, and it is looked at once more.
 */
export async function sendChanges(sync: SyncRun): Promise<void> {
  const isReady = ({ localReferences }: WaitingChange) => localReferences.length === 0;
  const waiting = await readWaiting(sync, "update");
  sync.state.conflicted.push(...waiting.filter((change) => !isReady(change)).map(({ Id }) => Id));
  await mergeAndSend(sync, waiting.filter(isReady));
}

async function mergeAndSend(sync: SyncRun, given: readonly Change[]): Promise<void> {
  if (given.length === 0) return;
  const [versions, sent] = [await readVersions(sync, given), await readSent()];
  const notes: string[] = [];
  const undisputed: Change[] = [];
  for (const before of given) {
    const { Id, objectName, decidedUntil } = before;
    const [version, gone] = [versions.get(Id), sent.get(Id)];
    const change = version ? withoutTakenBack(before, gone) : before;
    const until = change && undisputedUntil(sync, change, version, gone);
    const isObjected = until === before.until; // the org would do so for ever
    if (!change) notes.push(yielding(Id, objectName));
    else if (!until || isObjected)
      notes.push(dispute(Id, objectName, version?.LastModifiedDate ?? sync.http.firstSentAt));
    else undisputed.push({ ...change, until });
    if (change && until && version && decidedUntil) notes.push(...beginningAt(version, change));
  }
  await settle(notes);
  await send(sync, undisputed);
}

/** Who types the former value back hasn't changed it, unless the org may have got another one meanwhile. Nothing where none is left. */
function withoutTakenBack(change: Change, sent: readonly FieldValues[] = []): Change | undefined {
  const { edits, hidden, decidedUntil, record } = change;
  if (!edits || decidedUntil || Object.keys(hidden).length > 0) return change;
  const isChanged = ([name, before]: [string, unknown]) => {
    const values = [edits.mine, ...sent].flatMap((each) => (name in each ? String(each[name] ?? "") : []));
    return before === null || values.some((value) => value !== String(before));
  };
  const changed = Object.entries(edits.base).filter(isChanged);
  return changed.length > 0 ? { ...change, edits: editsIn(Object.fromEntries(changed), record) } : undefined;
}

/** Once the technician has preferred his version to the org's, his change begins there: whatever comes between, he isn't asked again. */
function beginningAt(version: Version, { Id, changedAt, edits, hidden }: Change): string[] {
  if (!edits) return [];
  const base = Object.keys(edits.base).map((name) => [name, version[name] ?? ""]);
  const fields = logged({ ...Object.fromEntries(base), ...hidden });
  return [update<string>("ClientSyncLog", fields, { Id, LastModifiedDate: changedAt })];
}

/** What the org has in the changed fields. */
async function readVersions(sync: SyncRun, changes: readonly Change[]): Promise<Map<string, Version>> {
  const versions: Version[] = [];
  for (const [objectName, own] of groupsOf(changes, (change) => change.objectName)) {
    const fields = new Set(["Id", "LastModifiedDate", ...own.flatMap(({ edits }) => Object.keys(edits?.base ?? {}))]);
    const ids = own.map(({ Id }) => Id);
    for (const condition of conditionsFor("Id", ids)) {
      const query = `SELECT ${[...fields]} FROM ${objectName} WHERE ${condition}`;
      versions.push(...toStoredValues(objectName, await sync.http.findAllowed<Version>(query)));
    }
  }
  return new Map(versions.map((version) => [version.Id, version]));
}

/** Nothing where the technician has to decide. Where the org doesn't show its version, it has the last word. */
function undisputedUntil(
  { http, startedAt }: SyncRun,
  { edits, record, decidedUntil }: Change,
  version?: Version,
  sent: readonly FieldValues[] = [],
): string | undefined {
  const known = String(record["LastModifiedDate"]);
  if (!version) return afterSecond(decidedUntil || known);
  const { LastModifiedDate: changed } = version;
  const gone = sent.map((mine) => ({ base: {}, mine, isOnItsWay: true }));
  // without what stood there only dates can tell
  const isNews = (name: string) => edits?.base[name] !== null || changed > known;
  const isDisputed = edits ? merge([...gone, edits], version).disputed.some(isNews) : changed > known;
  if (isDisputed && changed > decidedUntil) return undefined;
  const begun = `${(http.firstSentAt ?? startedAt).slice(0, 19)}.000Z`; // the same for most of them, which go together
  return [begun, afterSecond(changed)].sort()[1];
}

/** The org dates to the second. A new record has no date before it has come back. */
function afterSecond(time: string): string {
  return new Date((Date.parse(`${time.replace(" ", "T")}Z`) || 0) + 1000).toISOString();
}

async function send(sync: SyncRun, changes: readonly Change[]): Promise<void> {
  const groups = groupsOf(changes, ({ objectName, until }) => `${objectName} ${until}`);
  for (const group of groups.values()) for (const batch of batchesOf(group, AT_ONCE)) await sendBatch(sync, batch);
}

function sendBatch(sync: SyncRun, batch: readonly Change[]): Promise<void> {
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

async function takeAnswer(sync: SyncRun, batch: readonly Change[], answered: readonly Status[]): Promise<void> {
  const statuses = new Map(answered.map((status) => [status.recId, status]));
  const objected = batch.filter(({ Id }) => statuses.get(Id)?.message === CHANGED_SINCE);
  const inUse = batch.filter(({ Id }) => sync.wasInUse(Id, statuses.get(Id)?.message));
  const others = batch.filter((change) => !objected.includes(change) && !inUse.includes(change));
  await settle(others.flatMap((change) => settling(change, statuses.get(change.Id)))); // the rest goes with the next sync
  await send(sync, inUse);
  await mergeAndSend(sync, objected);
}

async function settle(statements: string[]): Promise<void> {
  if (statements.length > 0) await SyncData.inTurn(() => runAsOne(statements));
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
