import { type Sql, sqlLiteral } from "#lib/utils/sql-literal";
import { findTable } from "#modules/com.tarvonel.client.offline.sal.model/src/tables";
import { MetaData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { batchesOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/batches";
import { forgetConfiguration } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/cache/memory-cache";
import { FORGET_CONFIGURATION } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/cache/table-cache";
import { refillMetadataCaches } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/metadata-caches";
import { sqlName, withoutPoint } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { BOTH_LOGS } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/logged-rows";
import { SQLSchema, type TableSchema, type Values } from "../sqlschema.ts";
import { StepChangeLog } from "./change-log.ts";
import type { SyncRecord } from "./described-records.ts";
import { readRows } from "./read-rows.ts";
import type { SyncStep } from "./sync-step.ts";

declare module "../api.ts" {
  /** What the steps of a run know about its tables, by the tables' names. */
  interface RunState {
    /** Whether the run has created a copy of the table. */
    "SQL.SCHEMA_TEMP_TABLES"?: Record<string, boolean>;
    /** The name of each copy that was asked for, once it is there. */
    TABLE_BUFFER?: Record<string, Promise<string | undefined>>;
    /** The name of each object's live table, once it is there. */
    "SQL.LIVE_TABLES"?: Record<string, Promise<string | undefined>>;
    /** The statements that copy the rows of the live table. */
    "SQL.KEPT_ROWS"?: Record<string, string[]>;
  }
}

const FAREWELL_LIMIT = 5000;
const NEVER_UPGRADED = ["__Tarvonel_Processes__c", "__Tarvonel_Config_Data__c", "__Document"];

/**
 * The tables that steps write. Some runs fill copies of tables, while the screens go on using the live ones. When the run has
 * succeeded, all copies replace their tables at once. A run that fails leaves the device as it was.
 */
export class StepTables extends StepChangeLog {
  /**
   * Replaces the rows of a configuration table with these and those of further calls. If there are none at all, the table
   * becomes empty.
   */
  async _insertMetadata(this: SyncStep, name: string, rows: SyncRecord[]): Promise<void> {
    this._countRecordsSynced(rows);
    const table = await this._ensureTempTableExists(name);
    if (!table || rows.length === 0) return;
    const queryArray = batchesOf(rows).map((batch) => {
      this.__onInfo(`(SQL) Insert ${batch.length} record${batch.length === 1 ? "" : "s"} into ${table}`);
      return SQLSchema.getInsertReplaceQuery(name, batch, true, table);
    });
    await this._initSQLServiceRequest({ queryArray, doRollBack: true, isVital: true });
  }

  /** Changes the row with the given values in the copy of a table, or adds it. */
  async _insertUpdateMetadata(this: SyncStep, name: string, row: SyncRecord, where: Values): Promise<void> {
    const table = await this._ensureTempTableExists(name);
    if (!table) return;
    const select = SQLSchema.getSelectQuery(name, where, ["1"], table);
    const known = await this._initSQLServiceRequest({ query: select, isVital: true });
    const [action, query] =
      known.length > 0
        ? ["Update 1 record in", SQLSchema.getUpdateQuery(name, row, where, table)]
        : ["Insert 1 record in", SQLSchema.getInsertQuery(name, row, false, table)];
    this.__onInfo(`(SQL) ${action} ${table} (${row["object_name"] ?? ""})`);
    await this._initSQLServiceRequest({ query, isVital: true });
  }

  _getTempTableName(table: string): string {
    return `TEMP__${table}`;
  }

  /** Whether this run has created a copy of the table. Without a table, returns all that have a copy. */
  _tempTableCreated(): Record<string, boolean>;
  _tempTableCreated(table: string, isCreated?: boolean): boolean;
  _tempTableCreated(table?: string, isCreated?: boolean): Record<string, boolean> | boolean {
    const copies = this._shared("SQL.SCHEMA_TEMP_TABLES", {});
    if (!table) return copies;
    if (isCreated !== undefined) copies[table] = isCreated;
    return copies[table] ?? false;
  }

  _isTableInDatabase(table: string): boolean {
    return MetaData.isTableInDatabase(table);
  }

  _registerTableInDatabase(table: string): void {
    MetaData.registerNewTableInDatabase(table);
  }

  /** Creates an empty table, in place of any with the same name. Returns whether that has worked. */
  async _createTable(name: string, table = name): Promise<boolean> {
    this.__onInfo(`(SQL) Create table ${table}`);
    const query = `DROP TABLE IF EXISTS ${sqlName(table)}; ${SQLSchema.getCreateQuery(name, table)}`;
    return Boolean(await readRows(this, { query, isVital: true }));
  }

  /** Creates an empty copy of a table. Returns its name, or nothing if there is no room for it. */
  async _createTempTable(name: string): Promise<string | undefined> {
    const copy = this._getTempTableName(name);
    return (await this._createTable(name, copy)) ? copy : undefined;
  }

  /**
   * Creates an empty copy of a table, which replaces the table at the end of the run. Returns its name, or nothing if there is
   * no room.
   */
  async _createSObjectTempTable(objectName: string): Promise<string | undefined> {
    const copy = await this._createTempTable(objectName);
    if (copy) this._tempTableCreated(objectName, true);
    return copy;
  }

  async _ensureTableExists(name: string): Promise<void> {
    if (this._isTableInDatabase(name)) return;
    // several steps may find at the same time that the table is missing
    const query = SQLSchema.getCreateQuery(name).replace("CREATE TABLE", "CREATE TABLE IF NOT EXISTS");
    if (await readRows(this, { query, isVital: true })) this._registerTableInDatabase(name);
  }

  /** Returns the name of the copy, or nothing if there is no room for it. */
  _ensureTempTableExists(name: string): Promise<string | undefined> {
    return this.#createOnce(name, () => this._createSObjectTempTable(name));
  }

  /** Empties a copy that is already filled, since a step may run again after it has lost the connection. */
  async _ensureTempTableIsEmpty(name: string): Promise<void> {
    const isFilled = this._tempTableCreated(name);
    const copy = await this._ensureTempTableExists(name);
    if (isFilled && copy) await this._initSQLServiceRequest({ query: `DELETE FROM ${sqlName(copy)}`, isVital: true });
  }

  /** Returns the name of the object's live table, or nothing if the object can't be described. */
  _ensureSObjectTableExists(this: SyncStep, objectName: string): Promise<string | undefined> {
    const tables = this._shared("SQL.LIVE_TABLES", {});
    tables[objectName] ??= this.#prepareLiveTable(objectName);
    return tables[objectName];
  }

  /** Returns the name of the copy, or nothing if the object can't be described. */
  _ensureSObjectTempTableExists(this: SyncStep, objectName: string): Promise<string | undefined> {
    return this.#createOnce(objectName, async () => {
      const describe = await this._ensureSObjectDescribeExists(objectName);
      return describe ? this._createSObjectTempTable(objectName) : undefined;
    });
  }

  /** Calls back with each object that has a describe or, with `isTemp`, with each one that this run has described. */
  async _forEachSFObjectDescribe(handle: (objectName: string) => PromiseLike<unknown>, isTemp = false): Promise<void> {
    const table = isTemp ? this._getTempTableName("SFObjectDescribe") : "SFObjectDescribe";
    const query = `SELECT object_name FROM ${table}`;
    const rows = await this._initSQLServiceRequest<{ object_name: string }>({ query, isVital: isTemp });
    await Promise.all(rows.map(({ object_name }) => handle(object_name)));
  }

  /** The types of a table's columns, by the columns' names. */
  async _getColumns(table: string): Promise<Record<string, string> | undefined> {
    const query = `SELECT name, type FROM pragma_table_info('${table}')`;
    const rows = await readRows<{ name: string; type: string }>(this, { query, isVital: true });
    return rows && Object.fromEntries(rows.map(({ name, type }) => [name, type]));
  }

  /**
   * Prepares the statements that copy the live rows at the end of the run, so that no edit gets lost. New and outdated columns
   * take their values from the run's copy, except for outdated fields that the technician has edited.
   */
  async _upgradeSchemaTable(name: string, outdated: readonly string[] = []): Promise<void> {
    const copy = this._getTempTableName(name);
    if (NEVER_UPGRADED.some((ending) => copy.includes(ending))) return;
    const columns = await this._getColumns(name);
    if (!columns || !(await this._ensureTempTableExists(name))) return;
    const schema = SQLSchema.getTableSchema(name);
    this._shared("SQL.KEPT_ROWS", {})[name] = statementsKeepingRows(schema, Object.keys(columns), outdated, copy);
  }

  /** Replaces all tables with their copies, or none of them. */
  async _convertTempTables(): Promise<void> {
    const tables = Object.keys(this._tempTableCreated()).filter((table) => this._tempTableCreated(table));
    if (tables.length === 0) return;
    const start = Date.now();
    const keptRows = this._shared("SQL.KEPT_ROWS", {});
    const renames = tables.map((table) => SQLSchema.getRenameTableQuery(this._getTempTableName(table), table));
    // in this transaction: if the page were closed before the run ends, nobody would know later that its cached pages are
    // outdated
    const oldPages = tables.includes("ClientCache") ? [] : [FORGET_CONFIGURATION];
    // in this transaction, too: if the power failed in between, the device would lack the indexes until its next reset
    const indexes = tables.flatMap((table) => indexesFor(table, this._getTempTableName(table)));
    const hidden = this._isInitialSync() ? await this.#findObjectTables() : [];
    const drops = hidden.filter((table) => !tables.includes(table)).map((table) => `DROP TABLE ${sqlName(table)}`);
    const queryArray = [...oldPages, ...Object.values(keptRows).flat(), ...indexes, ...drops, ...renames];
    if (!(await readRows(this, { queryArray, doRollBack: true, isVital: true }))) {
      throw new Error("The new tables could not take the places of the old ones");
    }
    const duration = `${(Date.now() - start) / 1000} seconds`; // renaming and indexing go together
    this.__onInfo(`All tables got Renamed in ${duration}`);
    this.__onInfo(`All tables got Indexed in ${duration}`);
    for (const table of tables) this._registerTableInDatabase(table);
    this._setState("SQL.KEPT_ROWS", undefined);
    // even if the technician has just cancelled the run, because the page remembers the contents of the old tables
    forgetConfiguration();
    await refillMetadataCaches(this);
  }

  /** The tables that hold records. A first sync removes those of objects that this technician may not see. */
  async #findObjectTables(): Promise<string[]> {
    const query = `SELECT tables.name FROM sqlite_master AS tables JOIN pragma_table_info(tables.name) AS columns
      WHERE tables.type = 'table' AND columns.name = 'LastModifiedDate'`;
    const rows = (await readRows<{ name: string }>(this, { query, isVital: true })) ?? [];
    const isOfRun = (name: string) => name.startsWith(this._getTempTableName(""));
    return rows.map(({ name }) => name).filter((name) => !isOfRun(name) && findTable(name)?.isObject !== false);
  }

  /** Ends the run on its last step: the copies replace their tables. */
  async cleanUp(this: SyncStep): Promise<void> {
    await this._flushRecordNames();
    if (this._isInitialSync()) await this._keepServerTimes(); // they become valid together with the records
    if (this._getState("FAILED")) return;
    await this._convertTempTables();
    await this._cacheLastSyncTime();
    if (!this._hasClientId()) return;
    const data = { eventType: "SYNC", eventName: "CLEAN_UP", value: this._getClientId(), valueMap: [] };
    // the device already has everything: the server's answer changes nothing, so the wait for it is short
    const farewell = { canFail: true, isFarewell: true, lastCall: true };
    const answer = this._initHTTPServiceRequest({ methodName: "DataSyncRequest", data, ...farewell });
    await Promise.race([answer, new Promise((goOn) => setTimeout(goOn, FAREWELL_LIMIT))]);
  }

  /** Creates a copy only once per run, however many steps ask for it. */
  #createOnce(name: string, create: () => Promise<string | undefined>): Promise<string | undefined> {
    const creations = this._shared("TABLE_BUFFER", {});
    creations[name] ??= this._tempTableCreated(name) ? Promise.resolve(this._getTempTableName(name)) : create();
    return creations[name];
  }

  /** Loads the schema again once per run: a failed run may have left the schema of a copy that never replaced its table. */
  async #prepareLiveTable(this: SyncStep, objectName: string): Promise<string | undefined> {
    const describe = await this._describeObjectByName(objectName);
    if (!describe) return undefined;
    SQLSchema.addSObjectSchema(describe);
    await this._ensureTableExists(objectName);
    return objectName;
  }
}

/** Returns the statements that copy the rows of the live table, which has the given columns. */
function statementsKeepingRows(
  { table, fields }: TableSchema,
  columns: readonly string[],
  outdated: readonly string[],
  copy: string,
): Sql[] {
  const [live, fresh] = [sqlName(table), sqlName(copy)];
  const present = columns.filter((column) => column in fields);
  const kept = present.filter((column) => !outdated.includes(column)).map(sqlName);
  if (kept.length === 0) return [];
  // only tables of records have such columns. Queries expect an empty text where a record has no value
  const renewed = Object.keys(fields).filter((column) => fields[column]!.sftype && !kept.includes(sqlName(column)));
  if (renewed.length === 0) return [`INSERT OR REPLACE INTO ${fresh} (${kept}) SELECT ${kept} FROM ${live}`];
  const currentValue = (column: string) => {
    const [stored, current] = [live, fresh].map((name) => `${name}.${sqlName(column)}`);
    if (!present.includes(column)) return `IFNULL(${current}, '')`;
    const old = withoutPoint(stored!);
    return `iif(${live}.Id IN (${editedIn(column)}), ${old}, IFNULL(${current}, ${old}))`;
  };
  const values = [...kept.map((column) => `${live}.${column}`), ...renewed.map(currentValue)];
  return [
    `INSERT OR REPLACE INTO ${fresh} (${[...kept, ...renewed.map(sqlName)]})
      SELECT ${values} FROM ${live} LEFT JOIN ${fresh} ON ${fresh}.Id = ${live}.Id`,
    `DELETE FROM ${fresh} WHERE Id NOT IN (SELECT Id FROM ${live})`,
  ];
}

/** Selects the records for which the server doesn't know yet what the technician has entered in this field. */
function editedIn(column: string): Sql {
  const name = sqlLiteral(`"${column}"`);
  return `SELECT Id FROM ${BOTH_LOGS} WHERE instr(new_values, ${name})
    UNION SELECT Id FROM ClientWriteIntent WHERE instr(before, ${name})`;
}

/** Moves the indexes of a table to its copy. An index on ids is part of the table's definition. */
function indexesFor(name: string, copy: string): Sql[] {
  const { table, indexes } = SQLSchema.getTableSchema(name);
  return indexes.flatMap((column, place) => {
    const index = sqlName(`${table}__${place + 1}`);
    return [`DROP INDEX IF EXISTS ${index}`, `CREATE INDEX ${index} ON ${sqlName(copy)} (${sqlName(column)} ASC)`];
  });
}
