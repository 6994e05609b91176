import type { Database } from "#container/database";
import { type Parameters, text } from "#container/laptop/commands";

const OPERATORS = new Set(["=", "!=", "<>", "<", "<=", ">", ">=", "LIKE"]);

/**
 * What the explorer may do with the application's records, and the other way round: read them, change fields, and unlock
 * records that it has locked. Only names that the schema knows are accepted. Returns a list of texts "name : value".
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

/** Locks the record too, so that no download overwrites the change before the record's own application has sent it. */
function update(database: Database, request: Parameters): void {
  const table = new Table(database, text(request["objectName"]));
  const fields = entries(request["fields"]);
  const where = table.where(entries(request["criteria"]));
  const changes = fields.map(({ name }) => `${table.column(name)} = ?`);
  const values = [...fields.map(({ value }) => text(value)), ...where.values];
  const lock = `INSERT OR REPLACE INTO InstallBaseLock (Id, Object_Name) SELECT Id, ? FROM ${table.name} WHERE ${where.text}`;
  database.run(
    [
      { text: `UPDATE ${table.name} SET ${changes} WHERE ${where.text}`, values },
      { text: lock, values: [text(request["objectName"]), ...where.values] },
    ],
    true,
  );
}

function unlock(database: Database, request: Parameters): void {
  const ids = Array.isArray(request["recordIds"]) ? request["recordIds"].map(text) : [];
  const places = ids.map(() => "?");
  database.run([{ text: `DELETE FROM InstallBaseLock WHERE Id IN (${places})`, values: ids }], true);
}

/** A table that exists, with the columns that it has. */
class Table {
  readonly name: string;
  readonly #columns: Set<string>;

  constructor(database: Database, name: string) {
    const columns = database.read("SELECT name FROM pragma_table_info(?)", [name]);
    if (columns.length === 0) throw new Error(`There is no table ${name}`);
    this.name = `\`${name}\``;
    this.#columns = new Set(columns.map((column) => text(column["name"]).toLowerCase()));
  }

  column(name: string): string {
    if (!this.#columns.has(name.toLowerCase())) throw new Error(`${this.name} has no column ${name}`);
    return `\`${name}\``;
  }

  where(criteria: Entry[]): { text: string; values: string[] } {
    if (criteria.length === 0) throw new Error("The request names no records");
    const conditions = criteria.map(({ name, operator }) => {
      if (!OPERATORS.has(operator.toUpperCase())) throw new Error(`${operator} is no comparison`);
      return `${this.column(name)} ${operator} ?`;
    });
    return { text: conditions.join(" AND "), values: criteria.map(({ value }) => value) };
  }
}

interface Entry {
  name: string;
  operator: string;
  value: string;
}

function entries(value: unknown): Entry[] {
  return (Array.isArray(value) ? value : []).map((entry) => ({
    name: text(entry?.name),
    operator: text(entry?.operator),
    value: text(entry?.value),
  }));
}
