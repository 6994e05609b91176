import { type Sql, sql, sqlName } from "#lib/utils/sql";
import { findTable } from "#modules/com.tarvonel.client.offline.sal.model/src/tables";
import { MetaData, type ObjectDescribe } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { batchesOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/batches";
import { forgetConfiguration } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/cache/memory-cache";
import { FORGET_CONFIGURATION } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/cache/table-cache";
import { refillMetadataCaches } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/metadata-caches";
import { withoutPoint } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { BOTH_LOGS } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/logged-rows";
import { UNSENT_IDS_OF_APPLICATION } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/unsent-work";
import { isOwnTable, SQLSchema, type TableSchema, type Values } from "../sqlschema.ts";
import { StepChangeLog } from "./change-log.ts";
import type { SyncRecord } from "./described-records.ts";
import type { SyncStep } from "./sync-step.ts";

declare module "../api.ts" {
  /** What the steps of a run know about its tables, by the tables' names. */
  interface RunState {
    /** Whether the run has created a copy of the table. */
    "SQL.SCHEMA_TEMP_TABLES"?: Record<string, boolean>;
    /** The name of each copy that was asked for, once it is there. */
    TABLE_BUFFER?: Record<string, Promise<string>>;
    /** The name of each object's live table, once it is there. */
    "SQL.LIVE_TABLES"?: Record<string, Promise<string | undefined>>;
    /** The statements that copy the rows of the live table. */
    "SQL.KEPT_ROWS"?: Record<string, Sql[]>;
    /**
     * The run has asked for all objects that the technician may see. Steps of other modules may ask for a few, which says
     * nothing about the others.
     */
    KNOWS_OBJECTS?: boolean;
  }
}

type HandleObject = (this: unknown, objectName: string) => unknown;

const FAREWELL_LIMIT = 5000;
/** The tables that describe objects, with the column that names the object. The first two depend on the last one. */
const DESCRIBING = [
  ["SFObjectLayoutDescribe", "object_name"],
  ["SFObjectField", "object_api_name"],
  ["SFObjectDescribe", "object_name"],
] as const;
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
  async _insertMetadata(this: SyncStep, name: string, given: SyncRecord[] | Record<string, SyncRecord>): Promise<void> {
    const rows = Object.values(given);
    this._countRecordsSynced(rows);
    const table = await this._ensureTempTableExists(name);
    if (rows.length === 0) return;
    const inserts = batchesOf(rows).map((batch) => {
      this.__onInfo(`(SQL) Insert ${batch.length} record${batch.length === 1 ? "" : "s"} into ${table}`);
      return SQLSchema.getInsertReplaceQuery(name, batch, true, table);
    });
    await this._query(inserts);
  }

  /** Changes the row with the given values in the copy of a table, or adds it. */
  async _insertUpdateMetadata(this: SyncStep, name: string, row: SyncRecord, where: Values): Promise<void> {
    const table = await this._ensureTempTableExists(name);
    const known = await this._query(SQLSchema.getSelectQuery(name, where, ["1"], table));
    const [action, query] =
      known.length > 0
        ? ["Update 1 record in", SQLSchema.getUpdateQuery(name, row, where, table)]
        : ["Insert 1 record in", SQLSchema.getInsertQuery(name, row, false, table)];
    this.__onInfo(`(SQL) ${action} ${table} (${row["object_name"] ?? ""})`);
    await this._query(query);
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

  /** Creates an empty table, in place of any with the same name. */
  async _createTable(name: string, table = name): Promise<void> {
    this.__onInfo(`(SQL) Create table ${table}`);
    await this._query(sql`DROP TABLE IF EXISTS ${sqlName(table)}; ${SQLSchema.getCreateQuery(name, table)}`);
    if (table === name) this._registerTableInDatabase(table);
  }

  /** Creates an empty copy of a table, and returns its name. */
  async _createTempTable(name: string): Promise<string> {
    const copy = this._getTempTableName(name);
    await this._createTable(name, copy);
    return copy;
  }

  /** Creates an empty copy of a table, which replaces the table at the end of the run. Returns its name. */
  async _createSObjectTempTable(objectName: string): Promise<string> {
    const copy = await this._createTempTable(objectName);
    this._tempTableCreated(objectName, true);
    return copy;
  }

  async _ensureTableExists(name: string): Promise<void> {
    if (this._isTableInDatabase(name)) return;
    // several steps may find at the same time that the table is missing
    await this._query(SQLSchema.getCreateQuery(name, name, sql`CREATE TABLE IF NOT EXISTS`));
    this._registerTableInDatabase(name);
  }

  /** Creates a copy only once per run, however many steps ask for it. Returns its name. */
  _ensureTempTableExists(name: string): Promise<string> {
    const creations = this._shared("TABLE_BUFFER", {});
    const isThere = this._tempTableCreated(name);
    creations[name] ??= isThere ? Promise.resolve(this._getTempTableName(name)) : this._createSObjectTempTable(name);
    return creations[name];
  }

  /** Empties a copy that is already filled, since a step may run again after it has lost the connection. */
  async _ensureTempTableIsEmpty(name: string): Promise<void> {
    const isFilled = this._tempTableCreated(name);
    const copy = await this._ensureTempTableExists(name);
    if (isFilled) await this._query(sql`DELETE FROM ${sqlName(copy)}`);
  }

  /** Returns the name of the object's table, or of its copy, or nothing if the object can't be described. */
  _ensureSObjectTableExists(this: SyncStep, objectName: string, isTemp = false): Promise<string | undefined> {
    if (isTemp) return this._ensureSObjectTempTableExists(objectName);
    const tables = this._shared("SQL.LIVE_TABLES", {});
    tables[objectName] ??= this.#prepareLiveTable(objectName);
    return tables[objectName];
  }

  /** Returns the name of the copy, or nothing if the object can't be described. */
  async _ensureSObjectTempTableExists(this: SyncStep, objectName: string): Promise<string | undefined> {
    const isKnown = this._tempTableCreated(objectName) || isOwnTable(objectName);
    const isReady = isKnown || (await this._ensureSObjectDescribeExists(objectName));
    return isReady ? this._ensureTempTableExists(objectName) : undefined;
  }

  /** Does the same for the objects that the object refers to. */
  async _ensureReferencedSObjectTempTableExists(this: SyncStep, { fields }: ObjectDescribe): Promise<void> {
    const referred = (fields ?? [])
      .filter(({ type }) => type === "reference")
      .flatMap(({ referenceTo }) => referenceTo ?? []);
    await Promise.all(referred.map((objectName) => this._ensureSObjectTempTableExists(objectName)));
  }

  /** Calls back with each object that has a describe or, if true comes first, with each one that this run has described. */
  async _forEachSFObjectDescribe(...asked: [HandleObject] | [isTemp: boolean, HandleObject]): Promise<void> {
    const handle = asked.at(-1) as HandleObject;
    const table = asked[0] === true ? this._getTempTableName("SFObjectDescribe") : "SFObjectDescribe";
    const query = sql`SELECT object_name FROM ${sqlName(table)}`;
    const rows = await this._query<{ object_name: string }>(query);
    await Promise.all(rows.map(({ object_name }) => handle.call(this, object_name)));
  }

  /** The types of a table's columns, by the columns' names. Empty if there is no such table. */
  async _getColumns(table: string): Promise<Record<string, string>> {
    const query = sql`SELECT name, type FROM pragma_table_info(${table})`;
    const rows = await this._query<{ name: string; type: string }>(query);
    return Object.fromEntries(rows.map(({ name, type }) => [name, type]));
  }

  /** Gives the table the columns that its schema has by now. It keeps its rows. */
  _upgradeSchemaTable(name: string): Promise<void> {
    return this._renewColumns(name, []);
  }

  async _oneCallUpgradeSchemaTable(names: readonly string[]): Promise<void> {
    await Promise.all(names.map((name) => this._upgradeSchemaTable(name)));
  }

  /**
   * Prepares the statements that copy the live rows at the end of the run, so that no edit gets lost. New and outdated columns
   * take their values from the run's copy, except for outdated fields that the technician has edited.
   */
  async _renewColumns(name: string, outdated: readonly string[]): Promise<void> {
    const copy = this._getTempTableName(name);
    if (NEVER_UPGRADED.some((ending) => copy.includes(ending))) return;
    const columns = Object.keys(await this._getColumns(name));
    // before there is a copy, because an empty one would replace the table
    const statements = statementsKeepingRows(SQLSchema.getTableSchema(name), columns, outdated, copy);
    await this._ensureTempTableExists(name);
    this._shared("SQL.KEPT_ROWS", {})[name] = statements;
  }

  /** Replaces all tables with their copies, or none of them. The statements in `alongside` run in the same transaction. */
  async _convertTempTables(alongside: readonly Sql[] = []): Promise<void> {
    const tables = Object.keys(this._tempTableCreated()).filter((table) => this._tempTableCreated(table));
    if (tables.length + alongside.length === 0) return;
    const start = Date.now();
    const keptRows = [...Object.values(this._shared("SQL.KEPT_ROWS", {})).flat(), ...(await this.#keepOthers(tables))];
    const renames = tables.map((table) => SQLSchema.getRenameTableQuery(this._getTempTableName(table), table));
    // in this transaction: if the page were closed before the run ends, nobody would know later that its cached pages are
    // outdated
    const oldPages = tables.includes("ClientCache") ? [] : [FORGET_CONFIGURATION];
    // in this transaction, too: if the power failed in between, the device would lack the indexes until its next reset
    const indexes = tables.flatMap((table) => indexesFor(table, this._getTempTableName(table)));
    const hidden = this._isInitialSync() && this._getState("KNOWS_OBJECTS") ? await this.#findObjectTables() : [];
    const drops = hidden.filter((table) => !tables.includes(table)).map((table) => sql`DROP TABLE ${sqlName(table)}`);
    const statements = [...alongside, ...oldPages, ...keptRows, ...indexes, ...drops, ...renames];
    await this._query(statements);
    const duration = `${(Date.now() - start) / 1000} seconds`; // renaming and indexing go together
    this.__onInfo(`All tables got Renamed in ${duration}`);
    this.__onInfo(`All tables got Indexed in ${duration}`);
    for (const table of tables) this._registerTableInDatabase(table);
    this._setState("SQL.KEPT_ROWS", undefined);
    // even if the technician has just cancelled the run, because the page remembers the contents of the old tables
    forgetConfiguration();
    await refillMetadataCaches(this);
  }

  /** For steps of other modules. There is nothing left to do: tables bring their indexes along. */
  async _createIndexForTable(): Promise<void> {}

  /**
   * A run may ask for a few objects only. Returns the statements that keep the describes of all others, and replaced records
   * with unsent work, unless the run begins a new log.
   */
  async #keepOthers(tables: readonly string[]): Promise<Sql[]> {
    const described = sql`SELECT object_name FROM ${sqlName(this._getTempTableName("SFObjectDescribe"))}`;
    const isPartial = tables.includes("SFObjectDescribe") && !this._getState("KNOWS_OBJECTS");
    const describes = isPartial ? DESCRIBING.filter(([table]) => tables.includes(table)) : [];
    const isWhole = (table: string) => Boolean(this._getState("SQL.KEPT_ROWS")?.[table]);
    const isNewLog = tables.includes("ClientSyncLog") && !isWhole("ClientSyncLog");
    const replaced = isNewLog ? [] : tables.filter((table) => isOfObject(table) && !isWhole(table));
    const kept = [
      ...describes.map(([table, name]) => [table, sql`${sqlName(name)} NOT IN (${described})`] as const),
      ...replaced.map((table) => [table, sql`Id IN (${UNSENT_IDS_OF_APPLICATION})`] as const),
    ];
    const statements = kept.map(async ([table, condition]) => {
      const { fields } = SQLSchema.getTableSchema(table);
      const columns = Object.keys(await this._getColumns(table)).filter((column) => column in fields);
      if (columns.length === 0) return []; // the table is new
      const [copy, names] = [sqlName(this._getTempTableName(table)), columns.map(sqlName)];
      return sql`INSERT OR REPLACE INTO ${copy} (${names}) SELECT ${names} FROM ${sqlName(table)} WHERE ${condition}`;
    });
    return (await Promise.all(statements)).flat();
  }

  /** The tables that hold records. A first sync removes those of objects that this technician may not see. */
  async #findObjectTables(): Promise<string[]> {
    const query = sql`SELECT tables.name FROM sqlite_master AS tables JOIN pragma_table_info(tables.name) AS columns
      WHERE tables.type = 'table' AND columns.name = 'LastModifiedDate'`;
    const rows = await this._query<{ name: string }>(query);
    const isOfRun = (name: string) => name.startsWith(this._getTempTableName(""));
    return rows.map(({ name }) => name).filter((name) => !isOfRun(name) && isOfObject(name));
  }

  /** Ends the run on its last step: the copies replace their tables. */
  async cleanUp(this: SyncStep): Promise<void> {
    await this._flushRecordNames();
    if (this._getState("FAILED")) return;
    // a step of another module may have left a copy half-filled. In a first sync, there is nothing to lose
    const keepsTables = this._isDataSync() && this._getState("FAILURE_OF_OTHERS");
    // the server's times become valid together with the records
    if (!keepsTables) await this._convertTempTables(this._isInitialSync() ? this._keepingServerTimes() : []);
    await this._cacheLastSyncTime();
    if (!this._hasClientId()) return;
    const data = { eventType: "SYNC", eventName: "CLEAN_UP", value: this._getClientId(), valueMap: [] };
    // the device already has everything: the server's answer changes nothing, so the wait for it is short
    const farewell = { canFail: true, isFarewell: true, lastCall: true };
    const answer = this._initHTTPServiceRequest({ methodName: "DataSyncRequest", data, ...farewell });
    await Promise.race([answer, new Promise((goOn) => setTimeout(goOn, FAREWELL_LIMIT))]);
  }

  /** Loads the schema again once per run: a failed run may have left the schema of a copy that never replaced its table. */
  async #prepareLiveTable(this: SyncStep, objectName: string): Promise<string | undefined> {
    if (!isOwnTable(objectName)) {
      const describe = await this._describeObjectByName(objectName);
      if (!describe) return undefined;
      SQLSchema.addSObjectSchema(describe);
    }
    await this._ensureTableExists(objectName);
    return objectName;
  }
}

function isOfObject(table: string): boolean {
  return findTable(table)?.isObject !== false && !isOwnTable(table);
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
  const kept = present.filter((column) => !outdated.includes(column));
  if (kept.length === 0) return [];
  // only tables of records have such columns. Queries expect an empty text where a record has no value
  const renewed = Object.keys(fields).filter((column) => fields[column]!.sftype && !kept.includes(column));
  if (renewed.length === 0) {
    return [sql`INSERT OR REPLACE INTO ${fresh} (${kept.map(sqlName)}) SELECT ${kept.map(sqlName)} FROM ${live}`];
  }
  const currentValue = (column: string) => {
    const current = sql`${fresh}.${sqlName(column)}`;
    if (!present.includes(column)) return sql`IFNULL(${current}, '')`;
    const old = withoutPoint(sql`${live}.${sqlName(column)}`);
    return sql`iif(${live}.Id IN (${editedIn(column)}), ${old}, IFNULL(${current}, ${old}))`;
  };
  const values = [...kept.map((column) => sql`${live}.${sqlName(column)}`), ...renewed.map(currentValue)];
  return [
    sql`INSERT OR REPLACE INTO ${fresh} (${[...kept, ...renewed].map(sqlName)})
      SELECT ${values} FROM ${live} LEFT JOIN ${fresh} ON ${fresh}.Id = ${live}.Id`,
    sql`DELETE FROM ${fresh} WHERE Id NOT IN (SELECT Id FROM ${live})`,
  ];
}

/** Selects the records for which the server doesn't know yet what the technician has entered in this field. */
function editedIn(column: string): Sql {
  const name = `"${column}"`;
  return sql`SELECT Id FROM ${BOTH_LOGS} WHERE instr(new_values, ${name})
    UNION SELECT Id FROM ClientWriteIntent WHERE instr(before, ${name})`;
}

/** Moves the indexes of a table to its copy. An index on ids is part of the table's definition. */
function indexesFor(name: string, copy: string): Sql[] {
  const { table, indexes = [] } = SQLSchema.getTableSchema(name);
  return indexes.flatMap((column, place) => {
    const index = sqlName(`${table}__${place + 1}`);
    return [
      sql`DROP INDEX IF EXISTS ${index}`,
      sql`CREATE INDEX ${index} ON ${sqlName(copy)} (${sqlName(column)} ASC)`,
    ];
  });
}
