/**
 * How downloaded records get from a run's copies into the device's tables. Which way depends on the sync:
 *
 * - `replacing`: a first sync puts its copies in the place of the tables;
 * - `renewing`: the same, but the technician's unsent work moves into the new tables, or all records for a configuration sync;
 * - `merging`: a data sync writes changed records into the tables, except where something unsent waits;
 * - `thinningOut`: a purge removes the records that it hasn't found again.
 *
 * All these statements run as one, so that the device has either the old tables or the new ones.
 */
import { type Sql, sqlLiteral } from "#lib/utils/sql-literal";
import { SQLSchema } from "#modules/com.tarvonel.client.offline.sal.model/src/sqlschema";
import type { ObjectDescribe } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/describes";
import { execQuery } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import { orUpdateInPlace, sqlName } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { isHidden, readStoredDescribe } from "./describes.ts";
import { UNSENT_IDS_OF_EXPLORER } from "./own-tables.ts";
import { copyOf, dataObjects, type SyncRun } from "./sync-run.ts";

export async function placingRecords(sync: SyncRun): Promise<Sql[]> {
  const place = placementFor(sync);
  return (await Promise.all(dataObjects().map(place))).flat();
}

function placementFor(sync: SyncRun): (objectName: string) => Sql[] | Promise<Sql[]> {
  if (sync.type === "config")
    return async (name) => ((await newFields(sync, name)).length > 0 ? renewing(sync, name) : []);
  if (sync.type === "purge") return thinningOut;
  if (!sync.isInitial) return (objectName) => merging(sync, objectName);
  return sync.keepsUnsent ? (objectName) => renewing(sync, objectName) : replacing;
}

function replacing(objectName: string): Sql[] {
  const [table, copy] = [objectName, copyOf(objectName)].map(sqlName) as [string, string];
  const indexes = SQLSchema.getTableSchema(objectName).indexes.map(
    (column) => `CREATE INDEX ${sqlName(`${objectName}_${column}`)} ON ${table} (${sqlName(column)})`,
  );
  return [`DROP TABLE IF EXISTS ${table}`, `ALTER TABLE ${copy} RENAME TO ${table}`, ...indexes];
}

/**
 * Puts a new table in place that keeps the technician's unsent work. A configuration sync keeps all records, and takes
 * from the copy only the fields that he hasn't seen before.
 */
async function renewing(sync: SyncRun, objectName: string): Promise<Sql[]> {
  const news = await newFields(sync, objectName);
  const stored = await columnsOf(objectName);
  const columns = [...stored.keys()];
  if (columns.length === 0) return replacing(objectName);
  const copy = copyOf(objectName);
  const { fields } = SQLSchema.getTableSchema(objectName);
  // what was typed in fields that the office hides now waits there until they are shown again
  const hidden = [...stored].filter(([name]) => !(name in fields));
  const isNews = (name: string) => news.includes(name) && !["Id", "LastModifiedDate"].includes(name);
  const isUnsent = `Id IN (${UNSENT_IDS_OF_EXPLORER})`;
  const known = columns.filter((name) => !isNews(name));
  return [
    ...hidden.map(
      ([name, type]) => `ALTER TABLE ${sqlName(copy)} ADD COLUMN ${sqlName(name)} ${type} DEFAULT '' COLLATE NOCASE`,
    ),
    copying(objectName, copy, known, sync.type === "config" ? "1" : isUnsent),
    // what was typed or emptied before a field was hidden for a while still has to go up, unless others have changed the record since
    ...columns.filter(isNews).map((name) => {
      const changed = `SELECT ClientSyncLog.Id FROM ClientSyncLog, json_each(nullif(Fields, '')) AS edit WHERE edit.key = ${sqlLiteral(name)}`;
      const isTyped = `(${sqlName(name)} <> '' OR Id IN (${changed}))`;
      return copying(objectName, copy, ["Id", name], `${isUnsent} AND ${isTyped}`, withoutPoint);
    }),
    ...replacing(objectName),
  ];
}

async function merging(sync: SyncRun, objectName: string): Promise<Sql[]> {
  const isFree = `Id NOT IN (${UNSENT_IDS_OF_EXPLORER}) AND Id NOT IN (${sqlLiteral(sync.state.conflicted)})`;
  const copy = copyOf(objectName);
  const columns = await commonColumns(objectName);
  const shown = visibleFields(sync.describe(objectName));
  const visible = columns.filter((column) => shown.has(column));
  return [
    copying(copy, objectName, columns, isFree),
    ...(visible.length > 0 ? [copying(copy, objectName, visible, waitsForHidden(visible))] : []),
    `DROP TABLE ${sqlName(copy)}`,
  ];
}

/** Records where only fields wait that the office hides now, perhaps for good: their other fields follow the org. */
function waitsForHidden(visible: string[]): Sql {
  return `Id IN (SELECT Id FROM ClientSyncLog WHERE Operation = 'update' AND Fields LIKE '{_%}' AND NOT EXISTS (
      SELECT 1 FROM json_each(Fields) AS edit WHERE edit.key IN (${sqlLiteral(visible)})))
    AND Id NOT IN (SELECT Id FROM ClientSyncLogTransient)`;
}

function thinningOut(objectName: string): Sql[] {
  const copy = sqlName(copyOf(objectName));
  const isNeedless = `Id NOT IN (SELECT Id FROM ${copy}) AND Id NOT IN (${UNSENT_IDS_OF_EXPLORER})`;
  return [`DELETE FROM ${sqlName(objectName)} WHERE ${isNeedless}`, `DROP TABLE ${copy}`];
}

/**
 * The fields that a table has no room for yet, or only an empty column since the technician was not allowed to see them; and
 * those to which the office has given another type. All of an object that was hidden as a whole.
 */
export async function newFields(sync: SyncRun, objectName: string): Promise<string[]> {
  const known = await columnsOf(objectName);
  if (known.size === 0) return [];
  const before = visibleFields(await readStoredDescribe(objectName));
  const now = visibleFields(sync.describe(objectName));
  const { fields } = SQLSchema.getTableSchema(objectName);
  return Object.keys(fields).filter(
    (name) => known.get(name) !== fields[name]!.type || (now.has(name) && now.get(name) !== before.get(name)),
  );
}

/** Their types by their names. */
function visibleFields(describe?: ObjectDescribe): Map<string, string> {
  const fields = !describe || isHidden(describe) ? [] : describe.fields;
  return new Map(fields.map(({ name, type }) => [name, type ?? ""]));
}

function copying(from: string, to: string, columns: string[], condition: string, taking = sqlName): Sql {
  const [names, values] = [columns.map(sqlName), columns.map(taking)];
  const insert = `INSERT INTO ${sqlName(to)} (${names}) SELECT ${values} FROM ${sqlName(from)} WHERE ${condition}`;
  return insert + orUpdateInPlace(columns);
}

/** A column that takes texts from now on would make 12.0 of the number 12. */
function withoutPoint(column: string): Sql {
  return `iif(typeof(${sqlName(column)}) = 'real', format('%.15g', ${sqlName(column)}), ${sqlName(column)})`;
}

/** The table may be older than what is known of its records. */
async function commonColumns(objectName: string): Promise<string[]> {
  const known = await columnsOf(objectName);
  return Object.keys(SQLSchema.getTableSchema(objectName).fields).filter((column) => known.has(column));
}

/** Types by their columns. None of a table that isn't there. */
async function columnsOf(table: string): Promise<Map<string, string>> {
  const query = `SELECT name, type FROM pragma_table_info(${sqlLiteral(table)})`;
  return new Map((await execQuery<{ name: string; type: string }>({ query })).map(({ name, type }) => [name, type]));
}
