/**
 * The tables that steps write. Some runs fill copies of tables, while the screens go on using the live ones. When the run has
 * succeeded, all copies replace their tables at once. A run that fails leaves the device as it was.
 */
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
import { describeOf, type SyncRecord } from "./described-records.ts";
import { runSql } from "./device-requests.ts";
import { renewDescribe } from "./object-describes.ts";
import { countRecords } from "./record-counts.ts";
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

/** The tables that describe objects, with the column that names the object. The first two depend on the last one. */
const DESCRIBING = [
  ["SFObjectLayoutDescribe", "object_name"],
  ["SFObjectField", "object_api_name"],
  ["SFObjectDescribe", "object_name"],
] as const;
const NEVER_UPGRADED = ["__Tarvonel_Processes__c", "__Tarvonel_Config_Data__c", "__Document"];

/**
 * Replaces the rows of a configuration table with these and those of further calls. If there are none at all, the table
 * becomes empty.
 */
export async function addMetadata(
  step: SyncStep,
  name: string,
  given: SyncRecord[] | Record<string, SyncRecord>,
): Promise<void> {
  const rows = Object.values(given);
  countRecords(step, rows);
  const table = await ensureCopy(step, name);
  if (rows.length === 0) return;
  const inserts = batchesOf(rows).map((batch) => {
    step.__onInfo(`(SQL) Insert ${batch.length} record${batch.length === 1 ? "" : "s"} into ${table}`);
    return SQLSchema.getInsertReplaceQuery(name, batch, true, table);
  });
  await runSql(step, inserts);
}

/** Changes the row with the given values in the copy of a table, or adds it. */
export async function putMetadata(step: SyncStep, name: string, row: SyncRecord, where: Values): Promise<void> {
  const table = await ensureCopy(step, name);
  const known = await runSql(step, SQLSchema.getSelectQuery(name, where, ["1"], table));
  const [action, query] =
    known.length > 0
      ? ["Update 1 record in", SQLSchema.getUpdateQuery(name, row, where, table)]
      : ["Insert 1 record in", SQLSchema.getInsertQuery(name, row, false, table)];
  step.__onInfo(`(SQL) ${action} ${table} (${row["object_name"] ?? ""})`);
  await runSql(step, query);
}

export function copyOf(table: string): string {
  return `TEMP__${table}`;
}

/** The tables of which this run has created a copy. */
export function copiedTables(step: SyncStep): Record<string, boolean> {
  return step.__shared("SQL.SCHEMA_TEMP_TABLES", {});
}

export function hasCopy(step: SyncStep, table: string): boolean {
  return copiedTables(step)[table] ?? false;
}

export function isTableInDatabase(table: string): boolean {
  return MetaData.isTableInDatabase(table);
}

export function registerTable(table: string): void {
  MetaData.registerNewTableInDatabase(table);
}

/** Creates an empty table, in place of any with the same name. */
export async function createTable(step: SyncStep, name: string, table = name): Promise<void> {
  step.__onInfo(`(SQL) Create table ${table}`);
  await runSql(step, sql`DROP TABLE IF EXISTS ${sqlName(table)}; ${SQLSchema.getCreateQuery(name, table)}`);
  if (table === name) registerTable(table);
}

/** Creates an empty copy of a table, and returns its name. */
export async function createCopy(step: SyncStep, name: string): Promise<string> {
  const copy = copyOf(name);
  await createTable(step, name, copy);
  return copy;
}

/** Creates an empty copy of a table, which replaces the table at the end of the run. Returns its name. */
export async function beginCopy(step: SyncStep, objectName: string): Promise<string> {
  const copy = await createCopy(step, objectName);
  copiedTables(step)[objectName] = true;
  return copy;
}

export async function ensureTable(step: SyncStep, name: string): Promise<void> {
  if (isTableInDatabase(name)) return;
  // several steps may find at the same time that the table is missing
  await runSql(step, SQLSchema.getCreateQuery(name, name, sql`CREATE TABLE IF NOT EXISTS`));
  registerTable(name);
}

/** Creates a copy only once per run, however many steps ask for it. Returns its name. */
export function ensureCopy(step: SyncStep, name: string): Promise<string> {
  const creations = step.__shared("TABLE_BUFFER", {});
  const isThere = hasCopy(step, name);
  creations[name] ??= isThere ? Promise.resolve(copyOf(name)) : beginCopy(step, name);
  return creations[name];
}

/** Empties a copy that is already filled, since a step may run again after it has lost the connection. */
export async function ensureEmptyCopy(step: SyncStep, name: string): Promise<void> {
  const isFilled = hasCopy(step, name);
  const copy = await ensureCopy(step, name);
  if (isFilled) await runSql(step, sql`DELETE FROM ${sqlName(copy)}`);
}

/** Returns the name of the object's table, or of its copy, or nothing if the object can't be described. */
export function ensureObjectTable(step: SyncStep, objectName: string, isTemp = false): Promise<string | undefined> {
  if (isTemp) return ensureObjectCopy(step, objectName);
  const tables = step.__shared("SQL.LIVE_TABLES", {});
  tables[objectName] ??= prepareLiveTable(step, objectName);
  return tables[objectName];
}

/** Returns the name of the copy, or nothing if the object can't be described. */
export async function ensureObjectCopy(step: SyncStep, objectName: string): Promise<string | undefined> {
  const isReady = isOwnTable(objectName) || (await renewDescribe(step, objectName));
  return isReady ? ensureCopy(step, objectName) : undefined;
}

/** Does the same for the objects that the object refers to. */
export async function ensureReferredCopies(step: SyncStep, { fields }: ObjectDescribe): Promise<void> {
  const referred = (fields ?? [])
    .filter(({ type }) => type === "reference")
    .flatMap(({ referenceTo }) => referenceTo ?? []);
  await Promise.all(referred.map((objectName) => ensureObjectCopy(step, objectName)));
}

/** The objects that have a describe or, with `isNew`, those that this run has described. */
export async function describedObjects(step: SyncStep, isNew = false): Promise<string[]> {
  const table = isNew ? copyOf("SFObjectDescribe") : "SFObjectDescribe";
  const query = sql`SELECT object_name FROM ${sqlName(table)}`;
  const rows = await runSql<{ object_name: string }>(step, query);
  return rows.map(({ object_name }) => object_name);
}

/** The types of a table's columns, by the columns' names. Empty if there is no such table. */
export async function columnsOf(step: SyncStep, table: string): Promise<Record<string, string>> {
  const query = sql`SELECT name, type FROM pragma_table_info(${table})`;
  const rows = await runSql<{ name: string; type: string }>(step, query);
  return Object.fromEntries(rows.map(({ name, type }) => [name, type]));
}

/** Gives the table the columns that its schema has by now. It keeps its rows. */
export function upgradeTable(step: SyncStep, name: string): Promise<void> {
  return renewColumns(step, name, []);
}

export async function upgradeTables(step: SyncStep, names: readonly string[]): Promise<void> {
  await Promise.all(names.map((name) => upgradeTable(step, name)));
}

/**
 * Prepares the statements that copy the live rows at the end of the run, so that no edit gets lost. New and outdated columns
 * take their values from the run's copy, except for outdated fields that the technician has edited.
 */
export async function renewColumns(step: SyncStep, name: string, outdated: readonly string[]): Promise<void> {
  const copy = copyOf(name);
  if (NEVER_UPGRADED.some((ending) => copy.includes(ending))) return;
  const columns = Object.keys(await columnsOf(step, name));
  // before there is a copy, because an empty one would replace the table
  const statements = statementsKeepingRows(SQLSchema.getTableSchema(name), columns, outdated, copy);
  await ensureCopy(step, name);
  step.__shared("SQL.KEPT_ROWS", {})[name] = statements;
}

/** Replaces all tables with their copies, or none of them. The statements in `alongside` run in the same transaction. */
export async function swapTables(step: SyncStep, alongside: readonly Sql[] = []): Promise<void> {
  const tables = Object.keys(copiedTables(step)).filter((table) => hasCopy(step, table));
  if (tables.length + alongside.length === 0) return;
  const start = Date.now();
  const keptRows = [...Object.values(step.__shared("SQL.KEPT_ROWS", {})).flat(), ...(await keepOthers(step, tables))];
  const renames = tables.map((table) => SQLSchema.getRenameTableQuery(copyOf(table), table));
  // in this transaction: if the page were closed before the run ends, nobody would know later that its cached pages are
  // outdated
  const oldPages = tables.includes("ClientCache") ? [] : [FORGET_CONFIGURATION];
  // in this transaction, too: if the power failed in between, the device would lack the indexes until its next reset
  const indexes = tables.flatMap((table) => indexesFor(table, copyOf(table)));
  const hidden = step._isInitialSync() && step._getState("KNOWS_OBJECTS") ? await findObjectTables(step) : [];
  const drops = hidden.filter((table) => !tables.includes(table)).map((table) => sql`DROP TABLE ${sqlName(table)}`);
  const statements = [...alongside, ...oldPages, ...keptRows, ...indexes, ...drops, ...renames];
  await runSql(step, statements);
  const duration = `${(Date.now() - start) / 1000} seconds`; // renaming and indexing go together
  step.__onInfo(`All tables got Renamed in ${duration}`);
  step.__onInfo(`All tables got Indexed in ${duration}`);
  for (const table of tables) registerTable(table);
  for (const key of ["SQL.KEPT_ROWS", "SQL.SCHEMA_TEMP_TABLES", "TABLE_BUFFER"] as const)
    step._setState(key, undefined);
  // even if the technician has just cancelled the run, because the page remembers the contents of the old tables
  forgetConfiguration();
  await refillMetadataCaches(step);
}

/**
 * A run may ask for a few objects only. Returns the statements that keep the describes of all others, and replaced records
 * with unsent work, unless the run begins a new log.
 */
async function keepOthers(step: SyncStep, tables: readonly string[]): Promise<Sql[]> {
  const described = sql`SELECT object_name FROM ${sqlName(copyOf("SFObjectDescribe"))}`;
  const isPartial = tables.includes("SFObjectDescribe") && !step._getState("KNOWS_OBJECTS");
  const describes = isPartial ? DESCRIBING.filter(([table]) => tables.includes(table)) : [];
  const isWhole = (table: string) => Boolean(step._getState("SQL.KEPT_ROWS")?.[table]);
  const isNewLog = tables.includes("ClientSyncLog") && !isWhole("ClientSyncLog");
  const replaced = isNewLog ? [] : tables.filter((table) => isOfObject(table) && !isWhole(table));
  const kept = [
    ...describes.map(([table, name]) => [table, sql`${sqlName(name)} NOT IN (${described})`] as const),
    ...replaced.map((table) => [table, sql`Id IN (${UNSENT_IDS_OF_APPLICATION})`] as const),
  ];
  const statements = kept.map(async ([table, condition]) => {
    const { fields } = SQLSchema.getTableSchema(table);
    const columns = Object.keys(await columnsOf(step, table)).filter((column) => column in fields);
    if (columns.length === 0) return []; // the table is new
    const [copy, names] = [sqlName(copyOf(table)), columns.map(sqlName)];
    return sql`INSERT OR REPLACE INTO ${copy} (${names}) SELECT ${names} FROM ${sqlName(table)} WHERE ${condition}`;
  });
  return (await Promise.all(statements)).flat();
}

/** The tables that hold records. A first sync removes those of objects that this technician may not see. */
async function findObjectTables(step: SyncStep): Promise<string[]> {
  const query = sql`SELECT tables.name FROM sqlite_master AS tables JOIN pragma_table_info(tables.name) AS columns
    WHERE tables.type = 'table' AND columns.name = 'LastModifiedDate'`;
  const rows = await runSql<{ name: string }>(step, query);
  const isOfRun = (name: string) => name.startsWith(copyOf(""));
  return rows.map(({ name }) => name).filter((name) => !isOfRun(name) && isOfObject(name));
}

/** Loads the schema again once per run: a failed run may have left the schema of a copy that never replaced its table. */
async function prepareLiveTable(step: SyncStep, objectName: string): Promise<string | undefined> {
  if (!isOwnTable(objectName)) {
    const describe = await describeOf(step, objectName);
    if (!describe) return undefined;
    SQLSchema.addSObjectSchema(describe);
  }
  await ensureTable(step, objectName);
  return objectName;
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
