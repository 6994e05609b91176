/** Builds SQL. Names come from describes and the table catalogue. */
import { joined, type Sql, sql, sqlName } from "#lib/utils/sql";
import type { SqlValue } from "#lib/utils/sql-literal";
import type { Row, TableName } from "../tables.ts";

/** Values by column. For a table of the catalogue, the columns are checked. */
export type Values<Table extends string> = Table extends TableName ? Partial<Row<Table>> : Record<string, SqlValue>;

/** A list stands for any of its values. */
export type Conditions<Table extends string> = {
  [Column in keyof Values<Table>]?: Values<Table>[Column] | readonly (string | number)[];
};

export function insertInto<Table extends string>(table: Table, row: Values<Table>, insert = sql`INSERT`): Sql {
  return sql`${insert} INTO ${sqlName(table)} (${Object.keys(row).map(sqlName)}) VALUES (${Object.values(row)})`;
}

/** Inserts the row if the UPDATE before it in the same list has found none. */
export function insertIfNotUpdated<Table extends string>(table: Table, row: Values<Table>): Sql {
  const columns = Object.keys(row).map(sqlName);
  return sql`INSERT INTO ${sqlName(table)} (${columns}) SELECT ${Object.values(row)} WHERE changes() = 0`;
}

/**
 * The end of an INSERT that updates a record which is there already. The record keeps its place in the table, while
 * INSERT OR REPLACE would put it after all others. Pages and documents list records in that order, unless they are
 * sorted.
 */
export function orUpdateInPlace(columns: readonly string[]): Sql {
  return sql` ON CONFLICT (Id) DO UPDATE SET ${columns.map(sqlName).map((column) => sql`${column} = excluded.${column}`)}`;
}

/** `more` are further conditions. */
export function update<Table extends string>(
  table: Table,
  values: Values<Table>,
  where: Conditions<Table>,
  ...more: Sql[]
): Sql {
  const assignments = Object.entries(values).map(([column, value]) => sql`${sqlName(column)} = ${value}`);
  return sql`UPDATE ${sqlName(table)} SET ${assignments} WHERE ${all(where, more)}`;
}

export function deleteFrom<Table extends string>(table: Table, where: Conditions<Table>, ...more: Sql[]): Sql {
  return sql`DELETE FROM ${sqlName(table)} WHERE ${all(where, more)}`;
}

export function selectFrom<Table extends string>(table: Table, where: Conditions<Table>): Sql {
  return sql`SELECT * FROM ${sqlName(table)} WHERE ${all(where)}`;
}

/**
 * Replaces ids that were given on the device by those of the server. `also` is another assignment, and `more` are further
 * conditions.
 */
export function replaceIds(
  table: string,
  column: string,
  records: readonly { localId: string; serverId: string }[],
  also?: Sql,
  ...more: Sql[]
): Sql {
  const name = sqlName(column);
  const cases = records.map(({ localId, serverId }) => sql`WHEN ${localId} THEN ${serverId}`);
  const assignments = [sql`${name} = CASE ${name} ${joined(cases, " ")} END`, ...(also ? [also] : [])];
  const ids = records.map(({ localId }) => localId);
  return sql`UPDATE OR REPLACE ${sqlName(table)} SET ${assignments} WHERE ${all({ [column]: ids }, more)}`;
}

function all(conditions: object, more: readonly Sql[] = []): Sql {
  const matching = Object.entries(conditions).map(([column, value]) =>
    Array.isArray(value) ? sql`${sqlName(column)} IN (${value})` : sql`${sqlName(column)} = (${value})`,
  );
  if (matching.length === 0) throw new Error("Without a condition, the statement would be about every row");
  return joined([...matching, ...more.map((condition) => sql`(${condition})`)], " AND ");
}

/** A value for a column that may hold texts, where the number 12 would otherwise become "12.0". */
export function withoutPoint(value: Sql): Sql {
  return sql`iif(typeof(${value}) = 'real', format('%.15g', ${value}), ${value})`;
}
