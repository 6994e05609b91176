import type { Database } from "#container/database";
import { type Parameters, text } from "#container/laptop/commands";
import type { Statement } from "#container/page/bridge-types";

const OPERATORS = new Set(["=", "!=", "<>", "<", "<=", ">", ">=", "LIKE"]);

/**
 * What the explorer may do with the application's records, and the other way round: read them, change fields, say which values
 * the org has got, and unlock records that it has locked. Only names that the schema knows are accepted. Returns a list of texts
 * "name : value".
 */
export function accessData(database: Database, method: string, request: Parameters): string {
  const records = run(database, method, request);
  const output = records.map((record) => Object.entries(record).map(([name, value]) => `${name}:${text(value)}`));
  return JSON.stringify(["Response Code : 1", `Output : ${JSON.stringify(output)}`]);
}

function run(database: Database, method: string, request: Parameters): Record<string, unknown>[] {
  switch (method) {
    case "SELECT":
      return request["query"] ? database.read(text(request["query"])) : select(database, request);
    case "UPDATE":
      update(database, request);
      return [];
    case "REBASE":
      rebase(database, request);
      return [];
    case "CLEARLOCKS":
      unlock(database, request);
      return [];
    default:
      throw new Error(`${method} is not possible on the data of another application`);
  }
}

function select(database: Database, request: Parameters): Record<string, unknown>[] {
  const table = new Table(database, text(request["objectName"]));
  const columns = entries(request["fields"]).map(({ name }) => table.column(name));
  const where = table.where(entries(request["criteria"]));
  return database.read(`SELECT ${columns} FROM ${table.name} WHERE ${where.text}`, where.values);
}

function update(database: Database, request: Parameters): void {
  const table = new Table(database, text(request["objectName"]));
  const fields = entries(request["fields"]);
  const where = table.where(entries(request["criteria"]));
  const changes = fields.map(({ name }) => `${table.column(name)} = ?`);
  const values = [...fields.map(({ value }) => text(value)), ...where.values];
  const change = { text: `UPDATE ${table.name} SET ${changes} WHERE ${where.text}`, values };
  database.run([change, ...locking(database, table, where), ...replacingUnsent(database, table, fields, where)], true);
}

/**
 * Locks the application's record, so that no download overwrites the change before the explorer has sent it. The explorer's own
 * database has no locks.
 */
function locking(database: Database, { name, title }: Table, { text, values }: Condition): Statement[] {
  if (columnsOf(database, "InstallBaseLock").size === 0) return [];
  const lock = `INSERT OR REPLACE INTO InstallBaseLock (Id, Object_Name) SELECT Id, ? FROM ${name} WHERE ${text}`;
  return [{ text: lock, values: [title, ...values] }];
}

/**
 * What was typed last counts: the application must not send an earlier value of the same field. The explorer takes what it sends
 * from the record itself.
 */
function replacingUnsent(database: Database, table: Table, fields: readonly Entry[], where: Condition): Statement[] {
  const logs = ["ClientSyncLog", "ClientSuccSyncLog"].filter((log) => columnsOf(database, log).has("new_values"));
  return logs.map((log) => {
    const values = fields.map(
      ({ name }) => `, '$."${name}"', (SELECT ${table.column(name)} FROM ${table.name} WHERE Id = ${log}.Id)`,
    );
    // fields that aren't in the log stay out of it
    const replaced = `json_replace(new_values${values.join("")})`;
    const isMeant = `new_values <> '' AND Id IN (SELECT Id FROM ${table.name} WHERE ${where.text})`;
    return { text: `UPDATE ${log} SET new_values = ${replaced} WHERE ${isMeant}`, values: where.values };
  });
}

/**
 * Takes values that the org has just got from the technician. Changes that wait for upload start from them from now on:
 * otherwise, the next sync would take them for somebody else's. Fields that aren't in a log stay out of it.
 */
function rebase(database: Database, request: Parameters): void {
  const [fields, ids] = [entries(request["fields"]), idsIn(request)];
  const values = [...fields.flatMap(({ name, value }) => [`$."${name}"`, value]), ...ids];
  const logs = ["ClientSyncLog", "ClientSuccSyncLog", "ClientSyncLogTransient"].flatMap((log): Statement[] => {
    const columns = columnsOf(database, log);
    const start = ["old_values", "fields"].find((column) => columns.has(column));
    if (!start) return [];
    const replaced = `json_replace(${[start, ...fields.map(() => "?, ?")]})`;
    return [{ text: `UPDATE ${log} SET ${start} = ${replaced} WHERE ${start} <> '' AND ${isAmong(ids)}`, values }];
  });
  database.run([...logs, ...correctingDownload(database, text(request["objectName"]), fields, ids)], true);
}

/** A sync that is running may have fetched the records just before the org got the values. */
function correctingDownload(
  database: Database,
  objectName: string,
  fields: readonly Entry[],
  ids: readonly string[],
): Statement[] {
  const copy = `TEMP__${objectName}`;
  const columns = columnsOf(database, copy);
  const known = fields.filter(({ name }) => columns.has(name.toLowerCase()));
  return known.map(({ name, value, before }) => {
    const text = `UPDATE \`${copy}\` SET \`${name}\` = ? WHERE \`${name}\` = ? AND ${isAmong(ids)}`;
    return { text, values: [value, before, ...ids] };
  });
}

function unlock(database: Database, request: Parameters): void {
  if (columnsOf(database, "InstallBaseLock").size === 0) return;
  const ids = idsIn(request);
  database.run([{ text: `DELETE FROM InstallBaseLock WHERE ${isAmong(ids)}`, values: ids }], true);
}

function idsIn({ recordIds }: Parameters): string[] {
  return Array.isArray(recordIds) ? recordIds.map(text) : [];
}

function isAmong(ids: readonly string[]): string {
  return `Id IN (${ids.map(() => "?")})`;
}

/** A table that exists, with the columns that it has. */
class Table {
  /** The name as statements need it. */
  readonly name: string;
  readonly #columns: Set<string>;

  constructor(
    database: Database,
    readonly title: string,
  ) {
    this.#columns = columnsOf(database, title);
    if (this.#columns.size === 0) throw new Error(`There is no table ${title}`);
    this.name = `\`${title}\``;
  }

  column(name: string): string {
    if (!this.#columns.has(name.toLowerCase())) throw new Error(`${this.name} has no column ${name}`);
    return `\`${name}\``;
  }

  where(criteria: Entry[]): Condition {
    if (criteria.length === 0) throw new Error("The request names no records");
    const conditions = criteria.map(({ name, operator }) => {
      if (!OPERATORS.has(operator.toUpperCase())) throw new Error(`${operator} is no comparison`);
      return `${this.column(name)} ${operator} ?`;
    });
    return { text: conditions.join(" AND "), values: criteria.map(({ value }) => value) };
  }
}

/** Empty if there is no such table. */
function columnsOf(database: Database, table: string): Set<string> {
  const columns = database.read("SELECT name FROM pragma_table_info(?)", [table]);
  return new Set(columns.map((column) => text(column["name"]).toLowerCase()));
}

interface Condition {
  text: string;
  values: string[];
}

interface Entry {
  name: string;
  operator: string;
  value: string;
  /** The value that this one has replaced. */
  before: string;
}

function entries(value: unknown): Entry[] {
  return (Array.isArray(value) ? value : []).map((entry) => ({
    name: text(entry?.name),
    operator: text(entry?.operator),
    value: text(entry?.value),
    before: text(entry?.before),
  }));
}
