import { joined, type Sql, sql, sqlName } from "#lib/utils/sql";
import type { SqlRow } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";

export interface Table {
  name: string;
  fields: string[];
}

/** Returns the rows of a SELECT, or none if it fails. */
export type Reader = <Row extends object = SqlRow>(query: Sql) => PromiseLike<Row[]>;

/** How many tables are counted at a time: while the database counts, all other queries have to wait. */
const TABLES_AT_ONCE = 8;

/** All tables with their columns, except those that a sync is filling. */
export async function readTables(read: Reader): Promise<Table[]> {
  const columns = await read<{ name: string; field: string }>(
    sql`SELECT tables.name AS name, columns.name AS field
      FROM sqlite_master AS tables, pragma_table_info(tables.name) AS columns
      WHERE tables.type = 'table' AND tables.name NOT LIKE 'TEMP_%' ORDER BY tables.rowid, columns.cid`,
  );
  const tables = groupBy(columns, "name", "field");
  return Object.entries(tables).map(([name, fields]) => ({ name, fields }));
}

export async function countRows(read: Reader, tables: Table[]): Promise<{ name: string; count: number }[]> {
  const counts: { name: string; count: number }[] = [];
  for (let first = 0; first < tables.length; first += TABLES_AT_ONCE) {
    const selects = tables
      .slice(first, first + TABLES_AT_ONCE)
      .map(({ name }) => sql`SELECT ${name} AS name, COUNT(*) AS count FROM ${sqlName(name)}`);
    counts.push(...(await read<{ name: string; count: number }>(joined(selects, " UNION ALL "))));
  }
  return counts;
}

/** Groups the values of one column by those of another. */
export function groupBy<Row extends object>(rows: Row[], key: keyof Row, value: keyof Row): Record<string, string[]> {
  const groups: Record<string, string[]> = {};
  for (const row of rows) {
    const name = String(row[key] ?? "");
    groups[name] ??= [];
    if (row[value] !== null) groups[name].push(String(row[value]));
  }
  return groups;
}
