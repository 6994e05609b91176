import { KLOR, packageName } from "#lib/utils";
import { joined, type Sql, sql, sqlName } from "#lib/utils/sql";
import type { TableName } from "#modules/com.tarvonel.client.offline.sal.model/src/tables";
import { IS_MISSING, readOrRetry } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import type { Selection } from "./selections.ts";

/** By table: the column that says whether a row is still in force, and its value then. */
const IN_FORCE: Partial<Record<TableName, [column: string, value: string]>> = {
  Pricebook2: ["IsActive", "true"],
  PricebookEntry: ["IsActive", "true"],
  ZAVAZ__Service_Pricebook__c: ["ZAVAZ__Active__c", "true"],
  ZAVAZ__Parts_Pricing__c: ["ZAVAZ__Active__c", "true"],
  ZAVAZ__Parts_Discount__c: ["ZAVAZ__Active__c", "true"],
  ZAVAZ__Entitlement_History__c: ["ZAVAZ__Inactive_Date__c", ""],
};

/**
 * Prices, and the columns that say what a rate applies to. Without them, hourly rates would be charged once, and parts would
 * cost nothing.
 */
const DECISIVE = [
  "ZAVAZ__Unit__c",
  "ZAVAZ__Rate_Type__c",
  "UnitPrice",
  "ZAVAZ__Price_Per_Unit__c",
  "ZAVAZ__Regular_Rate__c",
];

/**
 * Writes SQL in which names begin with `ZAVAZ__`, whatever the org's namespace. Returns nothing if one of the lists in it is
 * empty: no row can match, so nobody has to ask.
 */
export function orgSql(texts: TemplateStringsArray, ...parts: Parameters<typeof sql>[1][]): Sql | undefined {
  if (parts.some((part) => Array.isArray(part) && part.length === 0)) return undefined;
  return sql(Object.assign(texts.map(inNamespace), { raw: texts.raw }), ...parts);
}

/** A table or column, named in the same way. */
export function orgName(name: string): Sql {
  return sqlName(inNamespace(name));
}

function inNamespace(text: string): string {
  return text.replaceAll("ZAVAZ__", packageName(""));
}

/**
 * Reads the rows of a selection, if a currency is given only those in it. The oldest come first, since often the first match
 * counts.
 */
export async function select<Selected extends object>(
  { table, columns }: Selection<Selected>,
  where: Sql | undefined,
  currency = "",
): Promise<Selected[]> {
  if (!where) return [];
  const conditions = currency ? [where, sql`CurrencyIsoCode = ${currency}`] : [where];
  const queryFor = (columns: readonly Sql[], ...more: readonly Sql[]) =>
    sql`SELECT ${columns} FROM ${orgName(table)} WHERE ${joined([...conditions, ...more], " AND ")}
      ORDER BY Id COLLATE BINARY`;
  // fields that the office hides from technicians have no column here; most of them count as empty
  const leastColumns = [sql`*`, ...columns.filter((column) => DECISIVE.includes(column)).map(orgName)];
  if (!IN_FORCE[table]) return read([queryFor(columns.map(orgName)), queryFor(leastColumns)]);
  const isInForce = holdsInForce(IN_FORCE[table]);
  return read([queryFor(columns.map(orgName), isInForce), queryFor(leastColumns, isInForce), queryFor(leastColumns)]);
}

/**
 * A query for the rows in force, and one for all rows, which is used if the office hides from technicians which rows are in
 * force.
 */
export function inForce(table: TableName, queryFor: (isInForce: Sql) => Sql | undefined): (Sql | undefined)[] {
  return [queryFor(holdsInForce(IN_FORCE[table]!)), queryFor(sql`1`)];
}

function holdsInForce([column, value]: [column: string, value: string]): Sql {
  return sql`${orgName(column)} = ${value}`;
}

/**
 * Returns the rows of the first query whose columns are on the device. An ordinary org lacks several of the tables, and the work
 * order is priced without them. Any other failure ends the pricing, since prices would be wrong.
 */
export async function read<Row extends object>(queries: Sql | undefined | (Sql | undefined)[]): Promise<Row[]> {
  let missing: unknown;
  for (const query of [queries].flat()) {
    if (!query) return [];
    try {
      return await readOrRetry<Row>({ query, async: true });
    } catch (reason) {
      if (!IS_MISSING.test(String(reason))) throw reason;
      missing = `${query}: ${reason}`;
      if (/no such table/.test(String(reason))) break; // the other queries read it, too
    }
  }
  logger().info(`Priced without what isn't on the device: ${missing}`);
  return [];
}

export function logger() {
  return KLOR.getLoggingService().getLogger("GET-PRICE");
}
