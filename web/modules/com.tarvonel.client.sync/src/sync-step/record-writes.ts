import { type Sql, sql, sqlName } from "#lib/utils/sql";
import { batchesOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/batches";
import { orUpdateInPlace } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { isOwnTable, SQLSchema } from "../sqlschema.ts";
import { StepDescribedRecords, type SyncRecord } from "./described-records.ts";
import type { SyncStep } from "./sync-step.ts";
import { beingSaved, editsOver, STAYING, writeOnceSaved } from "./waiting-edits.ts";

/**
 * Writes records into the tables of their objects: into the copy that a run fills or, with "Incremental" in the method's name,
 * into the live table. Records of an object that can't be described are left out, and an error in the log names the object.
 */
export class StepRecordWrites extends StepDescribedRecords {
  /** By key prefix. */
  readonly __tableNamesByKey: Record<string, string> = {};

  _insertRecord(this: SyncStep, objectName: string, records: Records, isMany?: boolean): Promise<void> {
    return this._insertReplaceRecord(objectName, records, isMany);
  }

  async _insertReplaceRecord(
    this: SyncStep,
    objectName: string,
    records: Records,
    isMany?: boolean,
    isIncremental?: boolean,
  ): Promise<void> {
    if (isIncremental && !isOwnTable(objectName)) {
      return this._insertReplaceRecordIncremental(objectName, records, isMany);
    }
    const rows = listOf(records, isMany);
    const table = await this._ensureSObjectTableExists(objectName, !isIncremental);
    if (!this.#isReady(table, objectName) || rows.length === 0) return;
    const inserts = batchesOf(rows).map((batch) => {
      this.#announce("Insert/Replace", batch.length, "into", table);
      const converted = this._convertRecordFieldTypes(objectName, batch);
      return SQLSchema.getInsertReplaceQuery(objectName, converted, true, table);
    });
    await this._query(inserts, { dbSync: null });
  }

  /**
   * Brings records to their state at the server, but keeps the technician's unsent edits on top. The statements in `before` run
   * first, in the same transaction.
   */
  async _insertReplaceRecordIncremental(
    this: SyncStep,
    objectName: string,
    records: Records,
    isMany?: boolean,
    before: readonly Sql[] = [],
  ): Promise<void> {
    // technicians edit no such rows
    if (isOwnTable(objectName)) return this._insertReplaceRecord(objectName, records, isMany, true);
    const table = await this._ensureSObjectTableExists(objectName);
    if (!this.#isReady(table, objectName)) return;
    // fields that others have emptied count as changes, too
    const whole = listOf(records, isMany).map((record) => this._setUndefinedRecordFieldValues(objectName, record));
    const all = this._convertRecordFieldTypes(objectName, whole);
    const orUpdate = orUpdateInPlace(Object.keys(SQLSchema.getTableSchema(objectName).fields));
    await writeOnceSaved([...new Set(all.map(({ Id }) => String(Id)))], (ids) => {
      const wanted = new Set(ids);
      const rows = all.filter(({ Id }) => wanted.has(String(Id)));
      this.#announce("Insert/Replace", rows.length, "into", table);
      const inserts = batchesOf(rows).map(
        (batch) => sql`${SQLSchema.getInsertUnlessQuery(objectName, batch, STAYING)}${orUpdate}`,
      );
      const statements = [...before, ...inserts, ...editsOver(objectName, ids), beingSaved(ids)];
      return this._query<{ Id: string }>(statements, { dbSync: null });
    });
  }

  /** Adds records that the device doesn't have, except those that the technician has deleted. */
  async _insertRecordIncremental(this: SyncStep, objectName: string, records: Records): Promise<void> {
    const table = await this._ensureSObjectTableExists(objectName);
    if (!this.#isReady(table, objectName)) return;
    const staying = isOwnTable(objectName) ? sql`SELECT Id FROM ${sqlName(table)}` : STAYING;
    const inserts = batchesOf(this._convertRecordFieldTypes(objectName, listOf(records))).map((batch) => {
      this.#announce("Insert", batch.length, "into", table);
      return SQLSchema.getInsertUnlessQuery(objectName, batch, staying, sql`INSERT OR IGNORE`);
    });
    if (inserts.length > 0) await this._query(inserts);
  }

  /** The condition is an id, or the values that select the rows. */
  async _updateRecord(
    this: SyncStep,
    objectName: string,
    record: SyncRecord,
    condition?: string | SyncRecord,
  ): Promise<void> {
    const table = await this._ensureSObjectTableExists(objectName);
    if (!this.#isReady(table, objectName)) return;
    this.#announce("Update", 1, "in", table);
    const converted = this._convertRecordFieldTypes(objectName, record);
    await this._initSQLServiceRequest({ query: SQLSchema.getUpdateQuery(objectName, converted, condition) });
  }

  /** Writes the whole record: a field that it lacks becomes empty. */
  _updateRecordIncremental(this: SyncStep, objectName: string, record: SyncRecord): Promise<void> {
    return this._insertReplaceRecordIncremental(objectName, record);
  }

  async _deleteRecord(table: string, ids: string | string[]): Promise<void> {
    const list = [ids ?? []].flat();
    if (list.length === 0) return;
    this.__onInfo(`Deleting ${counted(list.length)} from ${table}`);
    await this._initSQLServiceRequest({ query: sql`DELETE FROM ${sqlName(table)} WHERE Id IN (${list})` });
  }

  /** Finds the record's table by its id. */
  async _deleteRecordById(this: SyncStep, id: string): Promise<void> {
    const keyPrefix = id.slice(0, 3);
    if (!this.__tableNamesByKey[keyPrefix] && id.startsWith("attach")) return this._deleteRecord("SFAttachments", id);
    const table = this.__tableNamesByKey[keyPrefix] ?? (await this._describeObjectByKeyPrefix(keyPrefix))?.name;
    if (!table) return this.__logger.debug(`Unable to describe Object by key: ${keyPrefix}`);
    this.__tableNamesByKey[keyPrefix] = table;
    await this._deleteRecord(table, id);
  }

  #isReady(table: string | undefined, objectName: string): table is string {
    if (!table) this.__onError(`${objectName} cannot be described: its records are not stored`);
    return Boolean(table);
  }

  #announce(action: string, count: number, place: "into" | "in", table: string): void {
    this.__onInfo(`(SQL) ${action} ${counted(count)} ${place} ${table}`);
  }
}

/** One record or a list or, where there are many, also an object that has them as its values. */
type Records = SyncRecord | SyncRecord[];

function listOf(records: Records, isMany = false): SyncRecord[] {
  return isMany ? (Object.values(records) as SyncRecord[]) : [records].flat();
}

function counted(count: number): string {
  return `${count} record${count === 1 ? "" : "s"}`;
}
