import { KLOR } from "#lib/utils";
import { type Sql, sql, sqlName } from "#lib/utils/sql";
import { type ObjectDescribe, SyncData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { isFollowingTime } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/fields/event-fields";
import { getTableForId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/object-maps";
import { type FieldValues, isLocalId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import {
  CLOSED_FIELDS,
  type ClosableField,
  closedFields,
  lossOf,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/closed-fields";
import { readComputedFields } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/computed-fields";
import { BOTH_LOGS } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/logged-rows";
import { CLOSED } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/notices";
import { currentIdOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import type { SyncStep } from "../sync-step.ts";
import { readConflicts, storeConflict } from "./change-log.ts";
import { describeByPrefix, readRecords } from "./described-records.ts";
import { runSql } from "./device-requests.ts";
import { readCache, writeCache } from "./sync-times.ts";

/**
 * What the device has to remember about closed fields until everything has gone up, since it may be switched off before that.
 */
interface Note {
  /** The closed fields, by key prefix. */
  fields: Record<string, ClosableField[]>;
  /** The values that new records had in closed fields before they went up, by the records' ids on the device. */
  unsent: Record<string, FieldValues>;
}

/**
 * The office may make a field read-only, or hide it, while an edit of it waits for upload. The edit then goes up without that
 * field, so the technician is told beforehand what will be lost. If they have to decide about the record anyway, they are not
 * asked again: the same message mentions the loss.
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

/** Does the same for what was typed later: a page that was open when the field was closed still accepts input in it. */
export async function tellOfLateEdits(step: SyncStep): Promise<void> {
  const { fields } = await readNote(step);
  for (const [keyPrefix, closed] of Object.entries(fields)) await tellOfEdits(step, keyPrefix, closed);
}

/** Notes what was typed into closed fields of new records, before these go up without it. */
export async function noteLateValues(step: SyncStep): Promise<void> {
  await tellOfUnsentValues(step); // of records that an interrupted sync has sent
  const { fields, unsent } = await readNote(step);
  const waiting = Object.entries(fields).map(([keyPrefix, closed]) =>
    typedIn(step, keyPrefix, withoutBoxes(closed), "insert"),
  );
  const typed = (await Promise.all(waiting)).flat().filter(({ value }) => value);
  if (typed.length === 0) return;
  for (const { Id, field, value } of typed) unsent[Id] = { ...unsent[Id], [field]: value };
  await writeNote(step, { fields, unsent });
}

/**
 * Tells the technician that new records have gone up without their values in closed fields. These values wait in the log until
 * the technician has read that.
 */
export async function tellOfUnsentValues(step: SyncStep): Promise<void> {
  const { fields, unsent } = await readNote(step);
  const sent = Object.keys(unsent).filter((id) => !isLocalId(currentIdOf(id)));
  if (sent.length === 0) return;
  const updateRecords: { Id: string; newValues: FieldValues }[] = [];
  for (const localId of sent) {
    const Id = currentIdOf(localId);
    const object = await describeByPrefix(step, Id.slice(0, 3));
    const [row = {}] = object ? await readRecords<FieldValues>(step, object.name, [Id]) : [];
    const closed = new Set(fields[Id.slice(0, 3)]?.map(({ name }) => name));
    // if the field is open again, its value may have gone up, perhaps in another form
    const missing = Object.entries(unsent[localId]!).filter(([name]) => closed.has(name) || !row[name]);
    if (missing.length > 0) updateRecords.push({ Id, newValues: { ...Object.fromEntries(missing), Id } });
    delete unsent[localId];
  }
  await SyncData.writeSyncRecords({ updateRecords, isSuccessive: false, isReplay: true });
  await writeNote(step, { fields, unsent });
  await tellOfLateEdits(step);
}

async function readNote(step: SyncStep): Promise<Note> {
  return { fields: {}, unsent: {}, ...KLOR.toObject<Partial<Note>>((await readCache(step, CLOSED_FIELDS)) || "{}") };
}

function writeNote(step: SyncStep, note: Note): Promise<void> {
  return writeCache(step, CLOSED_FIELDS, JSON.stringify(note));
}

async function valuesOfNewRecords(step: SyncStep, { name }: ObjectDescribe, closed: readonly ClosableField[]) {
  const fields = withoutBoxes(closed).map((field) => field.name);
  if (fields.length === 0) return [];
  const rows = await runSql<FieldValues>(
    step,
    sql`SELECT * FROM ${sqlName(name)} WHERE Id IN (SELECT Id FROM ${BOTH_LOGS} WHERE operation = 'insert')`,
  );
  const filled = rows.flatMap((row) =>
    fields.filter((field) => row[field]).map((field) => ({ Id: String(row["Id"]), field, value: row[field] })),
  );
  return typedOf(filled);
}

/** Leaves out check boxes: if one isn't ticked, nobody can tell whether that is on purpose. */
function withoutBoxes(fields: readonly ClosableField[]): ClosableField[] {
  return fields.filter(({ type }) => type !== "boolean");
}

export async function tellOfEdits(
  step: SyncStep,
  keyPrefix: string,
  closed: readonly ClosableField[],
  conflicts?: Sql,
): Promise<void> {
  const typed = await typedIn(step, keyPrefix, closed, "update", conflicts);
  for (const Id of new Set(typed.map((edit) => edit.Id))) {
    const own = Object.fromEntries(typed.flatMap((edit) => (edit.Id === Id ? [[edit.field, edit.value]] : [])));
    const lost = closed.filter(({ name }) => name in own);
    await tellOfLoss(step, Id, lossOf(lost, own));
  }
}

/** Adds the loss to what the technician already has to read about the record. */
export async function tellOfLoss(step: SyncStep, Id: string, loss: string): Promise<void> {
  const { error_type = "error", error_message: told } = (await readConflicts(step, "update"))[Id] ?? {};
  const error_message = [told, loss].filter(Boolean).join("; ");
  await storeConflict(step, { Id, operation: "update", error_type, error_message });
}

/** Conflicts in which the technician hasn't given up their change. */
const UNTOLD = sql`operation = 'update' AND coalesce(override_flag, '') <> 'SERVER_OVERRIDE'`;

/**
 * Reads what was typed in these fields and waits for upload. Leaves out records in conflict, except those for which the
 * condition `conflicts` holds.
 */
async function typedIn(
  step: SyncStep,
  keyPrefix: string,
  fields: readonly ClosableField[],
  operation: "insert" | "update",
  conflicts = sql`FALSE`,
) {
  if (fields.length === 0) return [];
  const isTold = sql`instr(error_message, ${CLOSED})`;
  const disputed = sql`SELECT Id FROM ClientSyncConflict WHERE NOT (${conflicts}) OR ${isTold}`;
  const query = sql`SELECT log.Id, edit.key AS field, edit.value
    FROM ${BOTH_LOGS} AS log, json_each(nullif(new_values, '')) AS edit
    WHERE operation = ${operation} AND substr(log.Id, 1, 3) COLLATE BINARY = ${keyPrefix}
      AND edit.key IN (${fields.map(({ name }) => name)}) AND log.Id NOT IN (${disputed})`;
  return typedOf(await runSql<{ Id: string; field: string; value: unknown }>(step, query));
}

/** Leaves out what nobody has typed: what formulas have computed, and times that follow from others of an event. */
export async function typedOf<Edit extends { Id: string; field: string }>(edits: Edit[]): Promise<Edit[]> {
  const computed = edits.length > 0 ? await readComputedFields() : [];
  const isComputed = ({ Id, field }: Edit) => computed.some((own) => own.recordId === Id && field in own.values);
  const isFollowing = ({ Id, field }: Edit) => isFollowingTime(String(getTableForId(Id)), field);
  return edits.filter((edit) => !isFollowing(edit) && !isComputed(edit));
}
