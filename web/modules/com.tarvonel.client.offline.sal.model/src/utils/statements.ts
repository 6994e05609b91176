/** Builds SQL text. Names come from describes and the table catalogue; values are written by the one literal helper. */
import { type Sql, type SqlValue, sqlLiteral } from "#lib/utils/sql-literal";
import type { Row, TableName } from "../tables.ts";

/** Values by column. For a table of the catalogue, the columns are checked. */
export type Values<Table extends string> = Table extends TableName ? Partial<Row<Table>> : Record<string, SqlValue>;

/** A list stands for any of its values. */
export type Conditions<Table extends string> = {
  [Column in keyof Values<Table>]?: Values<Table>[Column] | readonly (string | number)[];
};

export function insertInto<Table extends string>(table: Table, row: Values<Table>): Sql {
  const columns = Object.keys(row).map(sqlName).join(", ");
  return `INSERT INTO ${sqlName(table)} (${columns}) VALUES (${sqlLiteral(Object.values(row))})`;
}

/** Inserts the row if the UPDATE before it in the same list has found none. */
export function insertIfNotUpdated<Table extends string>(table: Table, row: Values<Table>): Sql {
  const columns = Object.keys(row).map(sqlName).join(", ");
  return `INSERT INTO ${sqlName(table)} (${columns}) SELECT ${sqlLiteral(Object.values(row))} WHERE changes() = 0`;
}

/**
 * The end of an INSERT that updates a record which is there already. The record keeps its place in the table, while
 * INSERT OR REPLACE would put it after all others. Pages and documents list records in that order, unless they are
 * sorted.
 */
export function orUpdateInPlace(columns: readonly string[]): string {
  const assignments = columns.map(sqlName).map((column) => `${column} = excluded.${column}`);
  return ` ON CONFLICT (Id) DO UPDATE SET ${assignments.join(", ")}`;
}

export function update<Table extends string>(table: Table, values: Values<Table>, where: Conditions<Table>): Sql {
  const assignments = Object.entries(values).map(([column, value]) => `${sqlName(column)} = ${sqlLiteral(value)}`);
  return `UPDATE ${sqlName(table)} SET ${assignments.join(", ")} WHERE ${matching(where)}`;
}

export function deleteFrom<Table extends string>(table: Table, where: Conditions<Table>): Sql {
  return `DELETE FROM ${sqlName(table)} WHERE ${matching(where)}`;
}

export function selectFrom<Table extends string>(table: Table, where: Conditions<Table>): Sql {
  return `SELECT * FROM ${sqlName(table)} WHERE ${matching(where)}`;
}

/** Replaces ids that were given on the device by those of the server. `more` is another assignment. */
export function replaceIds(
  table: string,
  column: string,
  records: readonly { localId: string; serverId: string }[],
  more?: string,
): Sql {
  const name = sqlName(column);
  const cases = records.map(({ localId, serverId }) => `WHEN ${sqlLiteral(localId)} THEN ${sqlLiteral(serverId)}`);
  const ids = sqlLiteral(records.map(({ localId }) => localId));
  const assignments = [`${name} = CASE ${name} ${cases.join(" ")} END`, ...(more ? [more] : [])];
  return `UPDATE OR REPLACE ${sqlName(table)} SET ${assignments.join(", ")} WHERE ${name} IN (${ids})`;
}

function matching(conditions: object): Sql {
  return Object.entries(conditions)
    .map(([column, value]) => `${sqlName(column)} ${Array.isArray(value) ? "IN" : "="} (${sqlLiteral(value)})`)
    .join(" AND ");
}

/** A value for a column that may hold texts, where the number 12 would otherwise become "12.0". */
export function withoutPoint(value: Sql): Sql {
  return `iif(typeof(${value}) = 'real', format('%.15g', ${value}), ${value})`;
}

/** A name in back quotes. In other quotes, the database would take a missing column for a text. */
export function sqlName(name: string): string {
  return `\`${name.replaceAll("`", "``")}\``;
}
