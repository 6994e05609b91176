/**
 * How downloaded records get from a run's copies into the device's tables. This depends on the sync:
 *
 * - `replacing`: an initial sync replaces the tables with its copies;
 * - `renewing`: the same, but the new tables keep the technician's unsent work, or, after a configuration sync, all records;
 * - `merging`: a data sync writes changed records into the tables, except those with unsent changes;
 * - `thinningOut`: a purge removes the records that it didn't find.
 *
 * After each of them, what waits in Ferrodesk is put on top again.
 *
 * All these statements run in one transaction, so that the device has either the old tables or the new ones.
 */
import { joined, Sql, sql, sqlName } from "#lib/utils/sql";
import { logged } from "#modules/com.tarvonel.client.asterwell.offline.model/src/edits/own-log";
import { readWaitingInFerrodesk } from "#modules/com.tarvonel.client.asterwell.offline.model/src/ferrodesk";
import { SQLSchema } from "#modules/com.tarvonel.client.offline.sal.model/src/sqlschema";
import type { ObjectDescribe } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/describes";
import { execQuery } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import {
  orUpdateInPlace,
  update,
  withoutPoint,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { isLocalId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import { isHidden, readStoredDescribe } from "./describes.ts";
import { UNSENT_IDS_OF_EXPLORER } from "./own-tables.ts";
import { copyOf, dataObjects, type SyncRun } from "./sync-run.ts";

export async function placingRecords(sync: SyncRun): Promise<Sql[]> {
  const place = placementFor(sync);
  const placed = await Promise.all(dataObjects().map(place));
  return [...placed.flat(), ...(await puttingWaitingOnTop(sync))];
}

/** Keeps what the technician has typed in Ferrodesk and the org doesn't have yet, unless they have typed over it here. */
async function puttingWaitingOnTop(sync: SyncRun): Promise<Sql[]> {
  const waiting = [...(await readWaitingInFerrodesk())];
  const kept = dataObjects().map(async (objectName) => {
    const { fields } = SQLSchema.getTableSchema(objectName);
    const columns = sync.isInitial ? Object.keys(fields) : await commonColumns(objectName);
    const own = waiting.filter(([Id]) => Id.startsWith(String(sync.describe(objectName).keyPrefix)));
    return own.flatMap(([Id, { mine }]) => {
      const names = columns.filter((name) => name !== "Id" && name in mine && !isLocalId(String(mine[name])));
      return names.map((name) => {
        const typedHere = ["ClientSyncLog", "ClientSyncLogTransient"].map(
          (log) => sql`SELECT Id FROM ${sqlName(log)} WHERE Fields = '' OR instr(Fields, ${`"${name}"`})`,
        );
        const isFree = sql`Id NOT IN (${joined(typedHere, " UNION ")})`;
        return update<string>(objectName, { [name]: String(mine[name] ?? "") }, { Id }, isFree);
      });
    });
  });
  return (await Promise.all(kept)).flat();
}

function placementFor(sync: SyncRun): (objectName: string) => Sql[] | Promise<Sql[]> {
  if (sync.type === "config")
    return async (name) => ((await newFields(sync, name)).length > 0 ? renewing(sync, name) : []);
  if (sync.type === "purge") return thinningOut;
  if (!sync.isInitial) return (objectName) => merging(sync, objectName);
  return sync.keepsUnsent ? (objectName) => renewing(sync, objectName) : replacing;
}

function replacing(objectName: string): Sql[] {
  const [table, copy] = [sqlName(objectName), sqlName(copyOf(objectName))];
  const { indexes = [] } = SQLSchema.getTableSchema(objectName);
  const renewed = indexes.map(
    (column) => sql`CREATE INDEX ${sqlName(`${objectName}_${column}`)} ON ${table} (${sqlName(column)})`,
  );
  return [sql`DROP TABLE IF EXISTS ${table}`, sql`ALTER TABLE ${copy} RENAME TO ${table}`, ...renewed];
}

/**
 * Replaces the table, but keeps the technician's unsent work. A configuration sync keeps all records, and takes from the copy
 * only fields that are new to the technician.
 */
async function renewing(sync: SyncRun, objectName: string): Promise<Sql[]> {
  const news = await newFields(sync, objectName);
  const stored = await columnsOf(objectName);
  const columns = [...stored.keys()];
  if (columns.length === 0) return replacing(objectName);
  const copy = copyOf(objectName);
  const { fields } = SQLSchema.getTableSchema(objectName);
  // unsent changes in fields that the office has since hidden are kept until the fields are shown again
  const hidden = [...stored].filter(([name]) => !(name in fields));
  const isNews = (name: string) => news.includes(name) && !["Id", "LastModifiedDate"].includes(name);
  const isUnsent = sql`Id IN (${UNSENT_IDS_OF_EXPLORER})`;
  const known = columns.filter((name) => !isNews(name));
  return [
    ...hidden.map(([name, type]) => {
      return sql`ALTER TABLE ${sqlName(copy)} ADD COLUMN ${sqlName(name)} ${new Sql(type)} DEFAULT '' COLLATE NOCASE`;
    }),
    copying(objectName, copy, known, sync.type === "config" ? sql`1` : isUnsent),
    // fields that were hidden for a while: what was typed or cleared before still has to be sent, unless others have changed
    // the record since
    ...columns.filter(isNews).map((name) => {
      const changed = sql`SELECT ClientSyncLog.Id FROM ClientSyncLog, json_each(nullif(Fields, '')) AS edit
        WHERE edit.key = ${name}`;
      const isTyped = sql`(${sqlName(name)} <> '' OR Id IN (${changed}))`;
      return copying(objectName, copy, ["Id", name], sql`${isUnsent} AND ${isTyped}`, (column) =>
        withoutPoint(sqlName(column)),
      );
    }),
    ...replacing(objectName),
  ];
}

async function merging(sync: SyncRun, objectName: string): Promise<Sql[]> {
  const isFree = sql`Id NOT IN (${UNSENT_IDS_OF_EXPLORER}) AND Id NOT IN (${sync.state.conflicted})`;
  const copy = copyOf(objectName);
  const columns = await commonColumns(objectName);
  const shown = visibleFields(sync.describe(objectName));
  const visible = columns.filter((column) => shown.has(column));
  return [
    copying(copy, objectName, columns, isFree),
    ...(visible.length > 0 ? [copying(copy, objectName, visible, waitsForHidden(visible))] : []),
    ...underneathKept(sync, objectName, columns),
    sql`DROP TABLE ${sqlName(copy)}`,
  ];
}

/**
 * Records whose unsent changes are all in fields that the office has hidden, perhaps for good. Their visible fields are updated
 * from the org.
 */
function waitsForHidden(visible: string[]): Sql {
  return sql`Id IN (SELECT Id FROM ClientSyncLog WHERE Operation = 'update' AND Fields LIKE '{_%}' AND NOT EXISTS (
      SELECT 1 FROM json_each(Fields) AS edit WHERE edit.key IN (${visible})))
    AND Id NOT IN (SELECT Id FROM ClientSyncLogTransient)`;
}

/**
 * Records of which the technician has given up some changes. The org's version goes underneath the others, unless the technician
 * has edited the record since.
 */
function underneathKept({ givenUp }: SyncRun, objectName: string, columns: string[]): Sql[] {
  return givenUp.flatMap(({ Id, objectName: own, kept }) => {
    if (own !== objectName || !kept) return [];
    const { Fields } = logged(kept);
    const isLeft = ["ClientSyncLog", "ClientSyncLogTransient"].map(
      (log) => sql`SELECT Id FROM ${sqlName(log)} WHERE Id = ${Id} AND Fields = ${Fields}`,
    );
    const others = columns.filter((column) => !(column in kept));
    return copying(copyOf(objectName), objectName, others, sql`Id IN (${joined(isLeft, " UNION ")})`);
  });
}

function thinningOut(objectName: string): Sql[] {
  const copy = sqlName(copyOf(objectName));
  const isNeedless = sql`Id NOT IN (SELECT Id FROM ${copy}) AND Id NOT IN (${UNSENT_IDS_OF_EXPLORER})`;
  return [sql`DELETE FROM ${sqlName(objectName)} WHERE ${isNeedless}`, sql`DROP TABLE ${copy}`];
}

/**
 * The fields that the table has no column for, those that the technician has only just been allowed to see, and those whose
 * type the office has changed. If the whole object was hidden before, these are all of its fields.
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

/** Field types by field name. */
function visibleFields(describe?: ObjectDescribe): Map<string, string> {
  const fields = !describe || isHidden(describe) ? [] : describe.fields;
  return new Map(fields.map(({ name, type }) => [name, type ?? ""]));
}

function copying(from: string, to: string, columns: string[], condition: Sql, taking = sqlName): Sql {
  const [names, values] = [columns.map(sqlName), columns.map(taking)];
  return sql`INSERT INTO ${sqlName(to)} (${names}) SELECT ${values} FROM ${sqlName(from)} WHERE ${condition}
    ${orUpdateInPlace(columns)}`;
}

/** The table may be older than the schema, and lack some of its columns. */
async function commonColumns(objectName: string): Promise<string[]> {
  const known = await columnsOf(objectName);
  return Object.keys(SQLSchema.getTableSchema(objectName).fields).filter((column) => known.has(column));
}

/** Column types by column name. Empty if there is no such table. */
async function columnsOf(table: string): Promise<Map<string, string>> {
  const query = sql`SELECT name, type FROM pragma_table_info(${table})`;
  return new Map((await execQuery<{ name: string; type: string }>({ query })).map(({ name, type }) => [name, type]));
}
