/** How downloaded records take their place. All these statements run as one, so that the device has the old or the new. */
import { sqlLiteral } from "#lib/utils/sql-literal";
import { SQLSchema } from "#modules/com.tarvonel.client.offline.sal.model/src/sqlschema";
import { execQuery } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import { orUpdateInPlace, sqlName } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { UNSENT_IDS } from "./own-tables.ts";
import { copyOf, dataObjects, type SyncRun } from "./sync-run.ts";

export async function placeRecords(sync: SyncRun): Promise<string[]> {
  const place = placementFor(sync);
  return (await Promise.all(dataObjects().map(place))).flat();
}

function placementFor(sync: SyncRun): (objectName: string) => string[] | Promise<string[]> {
  if (sync.type === "config") return widen;
  if (sync.type === "purge") return thinOut;
  if (!sync.isInitial) return (objectName) => merge(objectName, sync.state.conflicted);
  return async (objectName) => [...(sync.keepsUnsent ? await carryOver(objectName) : []), ...replace(objectName)];
}

function replace(objectName: string): string[] {
  const [table, copy] = [objectName, copyOf(objectName)].map(sqlName) as [string, string];
  const indexes = SQLSchema.getTableSchema(objectName).indexes.map(
    (column) => `CREATE INDEX ${sqlName(`${objectName}_${column}`)} ON ${table} (${sqlName(column)})`,
  );
  return [`DROP TABLE IF EXISTS ${table}`, `ALTER TABLE ${copy} RENAME TO ${table}`, ...indexes];
}

/** Takes the technician's unsent work into the new table. */
async function carryOver(objectName: string): Promise<string[]> {
  const columns = await commonColumns(objectName);
  if (columns.length === 0) return [];
  return [copying(objectName, copyOf(objectName), columns, `Id IN (${UNSENT_IDS})`)];
}

async function merge(objectName: string, conflicted: string[]): Promise<string[]> {
  const isFree = `Id NOT IN (${UNSENT_IDS}) AND Id NOT IN (${sqlLiteral(conflicted)})`;
  const copy = copyOf(objectName);
  return [copying(copy, objectName, await commonColumns(objectName), isFree), `DROP TABLE ${sqlName(copy)}`];
}

function thinOut(objectName: string): string[] {
  const copy = sqlName(copyOf(objectName));
  const isNeedless = `Id NOT IN (SELECT Id FROM ${copy}) AND Id NOT IN (${UNSENT_IDS})`;
  return [`DELETE FROM ${sqlName(objectName)} WHERE ${isNeedless}`, `DROP TABLE ${copy}`];
}

/** Makes room for fields that the office has added, with what a copy has brought of them. */
async function widen(objectName: string): Promise<string[]> {
  const added = await addedColumns(objectName);
  if (added.length === 0) return [];
  const [table, copy] = [objectName, copyOf(objectName)].map(sqlName) as [string, string];
  const { fields } = SQLSchema.getTableSchema(objectName);
  const columns = added.map(sqlName).join(", ");
  return [
    // queries look for the empty text where a record has no value
    ...added.map(
      (column) =>
        `ALTER TABLE ${table} ADD COLUMN ${sqlName(column)} ${fields[column]!.type} DEFAULT '' COLLATE NOCASE`,
    ),
    `UPDATE ${table} SET (${columns}) = (SELECT ${columns} FROM ${copy} AS brought WHERE brought.Id = ${table}.Id)
      WHERE Id IN (SELECT Id FROM ${copy})`,
  ];
}

/** The fields that a table has no room for yet. */
export async function addedColumns(objectName: string): Promise<string[]> {
  const known = await columnsOf(objectName);
  return known.size === 0 ? [] : columnsIn(objectName).filter((column) => !known.has(column));
}

function copying(from: string, to: string, columns: string[], condition: string): string {
  const list = columns.map(sqlName).join(", ");
  const insert = `INSERT INTO ${sqlName(to)} (${list}) SELECT ${list} FROM ${sqlName(from)} WHERE ${condition}`;
  return insert + orUpdateInPlace(columns);
}

/** The table may be older than what is known of its records. */
async function commonColumns(objectName: string): Promise<string[]> {
  const known = await columnsOf(objectName);
  return columnsIn(objectName).filter((column) => known.has(column));
}

function columnsIn(objectName: string): string[] {
  return Object.keys(SQLSchema.getTableSchema(objectName).fields);
}

/** None of a table that isn't there. */
async function columnsOf(table: string): Promise<Set<string>> {
  const query = `SELECT name FROM pragma_table_info(${sqlLiteral(table)})`;
  return new Set((await execQuery<{ name: string }>({ query })).map(({ name }) => name));
}
