import { KLOR } from "#lib/utils";
import { type Sql, sqlLiteral } from "#lib/utils/sql-literal";
import type { Row } from "#modules/com.tarvonel.client.offline.sal.model/src/tables";
import { type ObjectDescribe, SyncData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { caching } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/cache/table-cache";
import { isFollowingTime } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/fields/event-fields";
import { getTableForId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/object-maps";
import { deleteFrom, sqlName } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { type FieldValues, isLocalId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import {
  CLOSED,
  CLOSED_FIELDS,
  type ClosableField,
  closedFields,
  lossOf,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/closed-fields";
import { readComputedFields } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/computed-fields";
import { BOTH_LOGS } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/logged-rows";
import { isSame } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/merge";
import { currentIdOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import type { LogRow } from "../sync-step/change-log.ts";
import { readRows } from "../sync-step/read-rows.ts";
import type { SyncStep } from "../sync-step.ts";

/** What the device has to remember of closed fields until everything has gone up. It may go off before that. */
interface Note {
  /** By key prefix. */
  fields: Record<string, ClosableField[]>;
  /** What new records held in them before they went up, by the device's ids. */
  unsent: Record<string, FieldValues>;
}

/** Begins the keys under which the changes that the server has taken wait until the device has seen what became of them. */
const TAKEN = "TAKEN_CHANGES.";

/**
 * The office may make a field read-only, or hide it, while an edit of it waits for upload. That goes up without the field:
 * the technician shall read before what gets lost. Where they have to decide about a record anyway, they are not asked again;
 * but what they read says so, too.
 */
export async function tellOfClosedFields(step: SyncStep, before: ObjectDescribe, now: ObjectDescribe): Promise<void> {
  const keyPrefix = String(before["keyPrefix"]);
  const { fields, unsent } = await readNote(step);
  const closed = closedFields([...(fields[keyPrefix] ?? []), ...before.fields], now);
  if (closed.length === 0 && !fields[keyPrefix]) return;
  await tellOfEdits(step, keyPrefix, closed, UNTOLD);
  for (const { Id, field, value } of await valuesOfNewRecords(step, before, closedFields(before.fields, now))) {
    unsent[Id] = { ...unsent[Id], [field]: value };
  }
  fields[keyPrefix] = closed.map(({ name, label, type, updateable }) => ({ name, label, type, updateable }));
  await writeNote(step, { fields, unsent });
}

/** A page that was open when the news came still takes input in such a field. */
export async function tellOfLateEdits(step: SyncStep): Promise<void> {
  const { fields } = await readNote(step);
  for (const [keyPrefix, closed] of Object.entries(fields)) await tellOfEdits(step, keyPrefix, closed);
}

/** The same on a page of a new record, before that goes up without it. */
export async function noteLateValues(step: SyncStep): Promise<void> {
  await tellOfUnsentValues(step); // with some, the power went as soon as they had the server's id
  const { fields, unsent } = await readNote(step);
  const waiting = Object.entries(fields).map(([keyPrefix, closed]) =>
    typedIn(step, keyPrefix, withoutBoxes(closed), "insert"),
  );
  const typed = (await Promise.all(waiting)).flat().filter(({ value }) => value);
  if (typed.length === 0) return;
  for (const { Id, field, value } of typed) unsent[Id] = { ...unsent[Id], [field]: value };
  await writeNote(step, { fields, unsent });
}

/** New records have gone up without what they held in such fields. It waits like an edit, until the technician has read of it. */
export async function tellOfUnsentValues(step: SyncStep): Promise<void> {
  const { fields, unsent } = await readNote(step);
  const sent = Object.keys(unsent).filter((id) => !isLocalId(currentIdOf(id)));
  if (sent.length === 0) return;
  const updateRecords: { Id: string; newValues: FieldValues }[] = [];
  for (const localId of sent) {
    const Id = currentIdOf(localId);
    const [row = {}] = await step._getRecordsByIds<FieldValues>(String(getTableForId(Id)), [Id]);
    const closed = new Set(fields[Id.slice(0, 3)]?.map(({ name }) => name));
    // a field that is open again may have gone up, perhaps with other words
    const missing = Object.entries(unsent[localId]!).filter(([name]) => closed.has(name) || !row[name]);
    if (missing.length > 0) updateRecords.push({ Id, newValues: { ...Object.fromEntries(missing), Id } });
    delete unsent[localId];
  }
  await SyncData.writeSyncRecords({ updateRecords, isSuccessive: false, isReplay: true });
  await writeNote(step, { fields, unsent });
  await tellOfLateEdits(step);
}

async function readNote(step: SyncStep): Promise<Note> {
  return { fields: {}, unsent: {}, ...KLOR.toObject<Partial<Note>>((await step._getCache(CLOSED_FIELDS)) || "{}") };
}

function writeNote(step: SyncStep, note: Note): Promise<void> {
  return step._setCache(CLOSED_FIELDS, JSON.stringify(note));
}

async function valuesOfNewRecords(step: SyncStep, { name }: ObjectDescribe, closed: readonly ClosableField[]) {
  const fields = withoutBoxes(closed).map((field) => field.name);
  if (fields.length === 0) return [];
  const rows = await step._initSQLServiceRequest<FieldValues>({
    query: `SELECT * FROM ${sqlName(name)} WHERE Id IN (SELECT Id FROM ${BOTH_LOGS} WHERE operation = 'insert')`,
    isVital: true,
  });
  const filled = rows.flatMap((row) =>
    fields.filter((field) => row[field]).map((field) => ({ Id: String(row["Id"]), field, value: row[field] })),
  );
  return typedOf(filled);
}

/** Nobody can tell whether an empty box was meant. */
function withoutBoxes(fields: readonly ClosableField[]): ClosableField[] {
  return fields.filter(({ type }) => type !== "boolean");
}

async function tellOfEdits(
  step: SyncStep,
  keyPrefix: string,
  closed: readonly ClosableField[],
  conflicts?: string,
): Promise<void> {
  const typed = await typedIn(step, keyPrefix, closed, "update", conflicts);
  if (typed.length === 0) return;
  for (const Id of new Set(typed.map((edit) => edit.Id))) {
    const own = Object.fromEntries(typed.flatMap((edit) => (edit.Id === Id ? [[edit.field, edit.value]] : [])));
    const lost = closed.filter(({ name }) => name in own);
    await tellOfLoss(step, Id, lossOf(lost, own));
  }
  const stored = await step._getSyncConflicts("update");
  const isTold = typed.every(({ Id }) => stored[Id]?.error_message?.includes(CLOSED));
  if (!isTold) throw new Error("What was typed in closed fields cannot be held back");
}

/** What else they have to read of the record stays. */
export async function tellOfLoss(step: SyncStep, Id: string, loss: string): Promise<void> {
  const { error_type = "error", error_message: told } = (await step._getSyncConflicts("update"))[Id] ?? {};
  const error_message = [told, loss].filter(Boolean).join("; ");
  await step._insertUpdateSyncConflict({ Id, operation: "update", error_type, error_message });
}

/** Conflicts about records that the technician may still want to send. */
const UNTOLD = `operation = 'update' AND coalesce(override_flag, '') <> 'SERVER_OVERRIDE'`;

/** What waits for upload, unless the technician has to decide about the record anyway: then only where `conflicts` holds. */
async function typedIn(
  step: SyncStep,
  keyPrefix: string,
  fields: readonly ClosableField[],
  operation: "insert" | "update",
  conflicts = "FALSE",
) {
  if (fields.length === 0) return [];
  const isTold = `instr(error_message, ${sqlLiteral(CLOSED)})`;
  const disputed = `SELECT Id FROM ClientSyncConflict WHERE NOT (${conflicts}) OR ${isTold}`;
  const query = `SELECT log.Id, edit.key AS field, edit.value
    FROM ${BOTH_LOGS} AS log, json_each(nullif(new_values, '')) AS edit
    WHERE operation = '${operation}' AND substr(log.Id, 1, 3) COLLATE BINARY = ${sqlLiteral(keyPrefix)}
      AND edit.key IN (${sqlLiteral(fields.map(({ name }) => name))}) AND log.Id NOT IN (${disputed})`;
  const rows = await readRows<{ Id: string; field: string; value: unknown }>(step, { query, isVital: true });
  if (!rows) throw new Error("What was typed in closed fields cannot be read"); // it would go up without a word
  return typedOf(rows);
}

/** Goes to the disk together with what ends their wait in the log. */
export function notingTaken(changes: readonly LogRow[]): Sql[] {
  if (changes.length === 0) return [];
  const values = changes.map(({ Id, old_values, new_values }) => ({ Id, old_values, new_values }));
  return caching(`${TAKEN}${changes[0]!.Id}.${Date.now()}`, JSON.stringify(values));
}

/**
 * Until the next configuration sync the device takes a closed field for an open one. The server leaves out what is typed there
 * and says nothing: such an edit goes back into the log, and the technician hears of it.
 */
export async function findUntoldClosedFields(step: SyncStep): Promise<void> {
  const notes = await step._initSQLServiceRequest<Row<"ClientCache">>({
    query: `SELECT * FROM ClientCache WHERE key LIKE '${TAKEN}%'`,
  });
  if (notes.length === 0) return;
  const taken = notes.flatMap(({ value }) => JSON.parse(value) as LogRow[]);
  const fetched = step._getState("TX_FETCH_RECORD_IDS") ?? {};
  for (const { value: name, values: ids } of await step._byObject([...new Set(taken.map(({ Id }) => Id))])) {
    const ofObject = new Set(ids);
    const changes = taken.filter(({ Id }) => ofObject.has(Id));
    const values = ids.filter((id) => !fetched[id]); // when the power went after an earlier upload
    await step._commonSyncObjectRecords([{ value: name, values }], "update.incremental");
    const rows = new Map((await step._getRecordsByIds<FieldValues>(name, ids)).map((row) => [row["Id"], row]));
    const lost = changes.flatMap((change) => lostEdits(change, rows.get(change.Id) ?? {}));
    if (lost.length === 0) continue;
    // the office's own rules may have changed the values
    const [before, now] = [await step._getObjectDescribe(name), await step._describeObject(name)];
    if (!before || !now) continue;
    const closed = closedFields(before.fields, now);
    const untold = await typedOf(lost.filter(({ field }) => closed.some((each) => each.name === field)));
    const updateRecords = untold.map(({ Id, field, old, value }) => {
      return { Id, oldValues: { Id, [field]: old }, newValues: { Id, [field]: value } };
    });
    if (updateRecords.length === 0) continue;
    await SyncData.writeSyncRecords({ updateRecords, isSuccessive: false, isReplay: true });
    await tellOfEdits(step, ids[0]!.slice(0, 3), closed);
  }
  if (step._getState("FAILED")) return;
  await step._initSQLServiceRequest({ query: deleteFrom("ClientCache", { key: notes.map(({ key }) => key) }) });
}

/** Where the server holds something else: what was there before, nothing, or what others have typed since. */
function lostEdits({ Id, old_values, new_values }: LogRow, row: FieldValues) {
  const old = KLOR.toObject<FieldValues>(old_values || "{}");
  const edits = Object.entries(KLOR.toObject<FieldValues>(new_values || "{}"));
  return edits.flatMap(([field, value]) =>
    field in row && !isSame(row[field], value) ? { Id, field, old: old[field], value } : [],
  );
}

/** Without what formulas have found, and what moves along with an event. */
async function typedOf<Edit extends { Id: string; field: string }>(edits: Edit[]): Promise<Edit[]> {
  const computed = edits.length > 0 ? await readComputedFields() : [];
  const isComputed = ({ Id, field }: Edit) => computed.some((own) => own.recordId === Id && field in own.values);
  const isFollowing = ({ Id, field }: Edit) => isFollowingTime(String(getTableForId(Id)), field);
  return edits.filter((edit) => !isFollowing(edit) && !isComputed(edit));
}
