/**
 * Writes records into the tables of their objects. Records of an object that can't be described are left out, and an error in
 * the log names the object.
 */
import { type Sql, sql, sqlName } from "#lib/utils/sql";
import { batchesOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/batches";
import { orUpdateInPlace } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { isOwnTable, SQLSchema, toStoredValues } from "../sqlschema.ts";
import { describeByPrefix, type SyncRecord, withEmptyFields } from "./described-records.ts";
import { runSql, trySql } from "./device-requests.ts";
import type { SyncStep } from "./sync-step.ts";
import { ensureObjectTable } from "./tables.ts";
import { beingSaved, editsOver, STAYING, writeOnceSaved } from "./waiting-edits.ts";

/** Writes records into the copy that a run fills or, with `isLive`, into the live table. */
export async function storeRecords(
  step: SyncStep,
  objectName: string,
  records: Records,
  isMany?: boolean,
  isLive?: boolean,
): Promise<void> {
  if (isLive && !isOwnTable(objectName)) {
    return storeUnderEdits(step, objectName, records, isMany);
  }
  const rows = listOf(records, isMany);
  const table = await ensureObjectTable(step, objectName, !isLive);
  if (!isReady(step, table, objectName) || rows.length === 0) return;
  const inserts = batchesOf(rows).map((batch) => {
    announce(step, "Insert/Replace", batch.length, "into", table);
    const converted = toStoredValues(objectName, batch);
    return SQLSchema.getInsertReplaceQuery(objectName, converted, true, table);
  });
  await runSql(step, inserts, { dbSync: null });
}

/**
 * Brings records to their state at the server, but keeps the technician's unsent edits on top. The statements in `before` run
 * first, in the same transaction.
 */
export async function storeUnderEdits(
  step: SyncStep,
  objectName: string,
  records: Records,
  isMany?: boolean,
  before: readonly Sql[] = [],
): Promise<void> {
  // technicians edit no such rows
  if (isOwnTable(objectName)) return storeRecords(step, objectName, records, isMany, true);
  const table = await ensureObjectTable(step, objectName);
  if (!isReady(step, table, objectName)) return;
  // fields that others have emptied count as changes, too
  const whole = listOf(records, isMany).map((record) => withEmptyFields(objectName, record));
  const all = toStoredValues(objectName, whole);
  const orUpdate = orUpdateInPlace(Object.keys(SQLSchema.getTableSchema(objectName).fields));
  await writeOnceSaved([...new Set(all.map(({ Id }) => String(Id)))], (ids) => {
    const wanted = new Set(ids);
    const rows = all.filter(({ Id }) => wanted.has(String(Id)));
    announce(step, "Insert/Replace", rows.length, "into", table);
    const inserts = batchesOf(rows).map(
      (batch) => sql`${SQLSchema.getInsertUnlessQuery(objectName, batch, STAYING)}${orUpdate}`,
    );
    const statements = [...before, ...inserts, ...editsOver(objectName, ids), beingSaved(ids)];
    return runSql<{ Id: string }>(step, statements, { dbSync: null });
  });
}

/** Adds records that the device doesn't have, except those that the technician has deleted. */
export async function addMissingRecords(step: SyncStep, objectName: string, records: Records): Promise<void> {
  const table = await ensureObjectTable(step, objectName);
  if (!isReady(step, table, objectName)) return;
  const staying = isOwnTable(objectName) ? sql`SELECT Id FROM ${sqlName(table)}` : STAYING;
  const inserts = batchesOf(toStoredValues(objectName, listOf(records))).map((batch) => {
    announce(step, "Insert", batch.length, "into", table);
    return SQLSchema.getInsertUnlessQuery(objectName, batch, staying, sql`INSERT OR IGNORE`);
  });
  if (inserts.length > 0) await runSql(step, inserts);
}

/** The condition is an id, or the values that select the rows. */
export async function updateRecord(
  step: SyncStep,
  objectName: string,
  record: SyncRecord,
  condition?: string | SyncRecord,
): Promise<void> {
  const table = await ensureObjectTable(step, objectName);
  if (!isReady(step, table, objectName)) return;
  announce(step, "Update", 1, "in", table);
  const converted = toStoredValues(objectName, record);
  await trySql(step, { query: SQLSchema.getUpdateQuery(objectName, converted, condition) });
}

export async function deleteRecords(step: SyncStep, table: string, ids: string | string[]): Promise<void> {
  const list = [ids ?? []].flat();
  if (list.length === 0) return;
  step.__onInfo(`Deleting ${counted(list.length)} from ${table}`);
  await trySql(step, { query: sql`DELETE FROM ${sqlName(table)} WHERE Id IN (${list})` });
}

/** Finds the record's table by its id. */
export async function deleteRecordById(step: SyncStep, id: string): Promise<void> {
  const keyPrefix = id.slice(0, 3);
  if (!step.__tableNamesByKey[keyPrefix] && id.startsWith("attach")) return deleteRecords(step, "SFAttachments", id);
  const table = step.__tableNamesByKey[keyPrefix] ?? (await describeByPrefix(step, keyPrefix))?.name;
  if (!table) return step.__logger.debug(`Unable to describe Object by key: ${keyPrefix}`);
  step.__tableNamesByKey[keyPrefix] = table;
  await deleteRecords(step, table, id);
}

function isReady(step: SyncStep, table: string | undefined, objectName: string): table is string {
  if (!table) step.__onError(`${objectName} cannot be described: its records are not stored`);
  return Boolean(table);
}

function announce(step: SyncStep, action: string, count: number, place: "into" | "in", table: string): void {
  step.__onInfo(`(SQL) ${action} ${counted(count)} ${place} ${table}`);
}

/** One record or a list or, where there are many, also an object that has them as its values. */
export type Records = SyncRecord | SyncRecord[];

function listOf(records: Records | undefined, isMany = false): SyncRecord[] {
  return isMany ? (Object.values(records ?? {}) as SyncRecord[]) : [records ?? []].flat();
}

function counted(count: number): string {
  return `${count} record${count === 1 ? "" : "s"}`;
}
