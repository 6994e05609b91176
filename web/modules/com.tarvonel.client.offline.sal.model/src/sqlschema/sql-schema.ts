import { BaseObject } from "#lib/api";
import { KLOR } from "#lib/utils";
import { inText, joined, Sql, sql, sqlName } from "#lib/utils/sql";
import { sqlLiteral } from "#lib/utils/sql-literal";
import { fixedSchemas, type ObjectFields, objectSchema, type TableSchema } from "./table-schema.ts";

/** A row to be written, by column. */
export type Values = Record<string, unknown>;

/**
 * The schemas of all local tables, and the statements by which a sync creates, fills and changes them. Each statement
 * can be made for another table of the same schema, such as the copy that a sync fills before it takes the table's
 * place.
 *
 * A sync stores every value as text, and a missing one as the empty text.
 */
export class SQLSchema extends BaseObject {
  static readonly tables = fixedSchemas();

  /** Adds the table of a CRM object, or replaces its schema. */
  static addSObjectSchema(describe?: ObjectFields | null): void {
    if (describe) SQLSchema.tables[describe.name] = objectSchema(describe, KLOR.OrgNamespace);
  }

  static getTableSchema(name: string): TableSchema {
    const schema = SQLSchema.tables[name];
    if (!schema) throw new Error(`SQL table schema not found by '${name}'`);
    if (!schema.fields) throw new Error(`SQL table fields not defined in '${name}'`);
    return schema;
  }

  static getCreateQuery(name: string, table?: string, create = sql`CREATE TABLE`): Sql {
    const schema = SQLSchema.getTableSchema(name);
    const columns = Object.entries(schema.fields).map(([column, { type, primary, auto, not_null, unique }]) => {
      const rules = [
        primary && "PRIMARY KEY",
        auto && "AUTOINCREMENT",
        not_null && "NOT NULL",
        unique && "UNIQUE",
        "COLLATE NOCASE",
      ];
      return sql`${sqlName(column)} ${new Sql([type, ...rules.filter(Boolean)].join(" "))}`;
    });
    return sql`${create} ${sqlName(table ?? schema.table)} (${columns})`;
  }

  /** Inserts one record, or with `isMany` a list of them (or the values of a map). */
  static getInsertQuery(name: string, records: Values | Values[], isMany = false, table?: string): Sql {
    return sql`INSERT INTO ${columnsIn(name, table)} ${valuesFor(name, listOf(records, isMany))}`;
  }

  /** Inserts the records whose ids aren't among those that a SELECT returns. */
  static getInsertUnlessQuery(name: string, records: Values[], ids: Sql, insert = sql`INSERT`): Sql {
    const id = sqlName(`column${insertedColumns(SQLSchema.getTableSchema(name)).indexOf("Id") + 1}`);
    const values = valuesFor(name, records);
    return sql`${insert} INTO ${columnsIn(name)} SELECT * FROM (${values}) WHERE ${id} NOT IN (${ids})`;
  }

  /** Like `getInsertQuery`, but replaces a row with the same key. */
  static getInsertReplaceQuery(name: string, records: Values | Values[], isMany = false, table?: string): Sql {
    return sql`INSERT OR REPLACE INTO ${columnsIn(name, table)} ${valuesFor(name, listOf(records, isMany))}`;
  }

  /** Changes the rows with an id or with some values; without a condition, the row with the record's own `Id`. */
  static getUpdateQuery(name: string, record: Values, condition?: string | Values | null, table?: string): Sql {
    const schema = SQLSchema.getTableSchema(name);
    const { Id, ...others } = record;
    const where = typeof condition === "object" && condition ? condition : { Id: condition || Id };
    const assignments = equalities(schema, condition ? record : others);
    return sql`UPDATE ${sqlName(table ?? schema.table)} SET ${assignments} WHERE ${conditionOf(where)}`;
  }

  static getDeleteQuery(name: string, ids: readonly string[], table?: string): Sql {
    const target = sqlName(table ?? SQLSchema.getTableSchema(name).table);
    return sql`DELETE FROM ${target} WHERE Id IN (${ids.length > 0 ? ids : ""})`;
  }

  /** Selects the rows that hold the given values. Values of columns that the table lacks are ignored. */
  static getSelectQuery(name: string, values: Values, columns?: readonly string[], table?: string): Sql {
    const schema = SQLSchema.getTableSchema(name);
    const conditions = equalities(schema, values);
    const selected = new Sql(columns?.join(",") || "*"); // also expressions, such as "count(*)"
    const where = conditions.length > 0 ? joined(conditions, " AND ") : sql`1 = 1`;
    return sql`SELECT ${selected} FROM ${sqlName(table ?? schema.table)} WHERE ${where}`;
  }

  /** Replaces a table by its filled copy. */
  static getRenameTableQuery(copy: string, table: string): Sql {
    return sql`DROP TABLE IF EXISTS ${sqlName(table)}; ALTER TABLE ${sqlName(copy)} RENAME TO ${sqlName(table)}`;
  }

  /** Fills each "{{name}}" of a query with the value of that name; a name without a value becomes the empty text. */
  static bindSQLParams(query: string, binds: Values = {}): string {
    const literals = Object.entries(binds).map(([name, value]) => [name, sqlLiteral(textOf(value))]);
    return KLOR.string.substitute(query, Object.fromEntries(literals));
  }
}

/** Whether a table has a schema that follows from no object's describe, such as one that an office has added. */
export function isOwnTable(name: string): boolean {
  const fields = SQLSchema.tables[name]?.fields;
  return fields !== undefined && Object.values(fields).every(({ sftype }) => sftype === undefined);
}

/** The columns that an INSERT names: all but those that the database fills by itself. */
function insertedColumns({ fields }: TableSchema): string[] {
  return Object.keys(fields).filter((column) => !fields[column]!.auto);
}

function listOf(records: Values | Values[], isMany: boolean): Values[] {
  if (!records) throw new Error("SQLSchema.getInsertQuery: Record is not defined");
  return isMany ? (Object.values(records) as Values[]) : [records as Values];
}

/** A table with the columns that an INSERT fills. */
function columnsIn(name: string, table?: string): Sql {
  const schema = SQLSchema.getTableSchema(name);
  return sql`${sqlName(table ?? schema.table)} (${insertedColumns(schema).map(sqlName)})`;
}

function valuesFor(name: string, records: Values[]): Sql {
  const columns = insertedColumns(SQLSchema.getTableSchema(name));
  return sql`VALUES ${records.map((record) => sql`(${columns.map((column) => textOf(record[column] || ""))})`)}`;
}

function equalities({ fields }: TableSchema, values: Values): Sql[] {
  return Object.keys(values)
    .filter((column) => column in fields)
    .map((column) => equality(column, values[column]));
}

/** Without any values there is no condition, and the database refuses the statement: it would change every row. */
function conditionOf(values: Values): Sql {
  const conditions = Object.entries(values).map(([column, value]) => equality(column, value));
  return conditions.length > 0 ? joined(conditions, " AND ") : sql``;
}

function equality(column: string, value: unknown): Sql {
  return sql`${sqlName(column)} = ${textOf(value)}`;
}

function textOf(value: unknown): string {
  return String(value ?? "");
}

/** Offices' modules get the statements as texts. */
class SQLSchemaInTexts extends SQLSchema {}
Object.assign(SQLSchemaInTexts, {
  getCreateQuery: inText(SQLSchema.getCreateQuery),
  getInsertQuery: inText(SQLSchema.getInsertQuery),
  getInsertReplaceQuery: inText(SQLSchema.getInsertReplaceQuery),
  getUpdateQuery: inText(SQLSchema.getUpdateQuery),
  getDeleteQuery: inText(SQLSchema.getDeleteQuery),
  getSelectQuery: inText(SQLSchema.getSelectQuery),
  getRenameTableQuery: inText(SQLSchema.getRenameTableQuery),
});
KLOR.Package("com.tarvonel.client.sync.api").Class("SQLSchema", SQLSchemaInTexts);
