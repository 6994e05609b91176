import { KLOR, packageName } from "#lib/utils";
import type { SqlValue } from "#lib/utils/sql-literal";
import type { TableName } from "#modules/com.tarvonel.client.offline.sal.model/src/tables";
import { readOrRetry } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import type { Selection } from "./selections.ts";

/** The conditions for rows that are still in force, by table. */
const IN_FORCE: Partial<Record<TableName, string>> = {
  Pricebook2: "IsActive = 'true'",
  PricebookEntry: "IsActive = 'true'",
  ZAVAZ__Service_Pricebook__c: "ZAVAZ__Active__c = 'true'",
  ZAVAZ__Parts_Pricing__c: "ZAVAZ__Active__c = 'true'",
  ZAVAZ__Parts_Discount__c: "ZAVAZ__Active__c = 'true'",
  ZAVAZ__Entitlement_History__c: "ZAVAZ__Inactive_Date__c = ''",
};

/** The database's message for a missing table or column, as opposed to other failures. */
const IS_MISSING = /no such (table|column)/;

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

/** One value for each "?"; a list matches any of its values. */
type Values = readonly (SqlValue | readonly SqlValue[])[];

/**
 * Reads the rows of a selection, if a currency is given only those in it. The oldest come first, since often the first match
 * counts.
 */
export async function select<Selected extends object>(
  { table, columns }: Selection<Selected>,
  where: string,
  values: Values,
  currency = "",
): Promise<Selected[]> {
  const [condition, asked] = currency ? [`${where} AND CurrencyIsoCode = ?`, [...values, currency]] : [where, values];
  const queryFor = (columns: readonly string[], and = "") =>
    `SELECT ${columns.join(", ")} FROM ${table} WHERE ${condition}${and} ORDER BY Id COLLATE BINARY`;
  // fields that the office hides from technicians have no column here; most of them count as empty
  const leastColumns = ["*", ...columns.filter((column) => DECISIVE.includes(column))];
  const isInForce = IN_FORCE[table] && ` AND ${IN_FORCE[table]}`;
  return read([queryFor(columns, isInForce), queryFor(leastColumns, isInForce), queryFor(leastColumns)], asked);
}

/**
 * A query for the rows in force, and one for all rows, which is used if the office hides from technicians which rows are in
 * force.
 */
export function inForce(table: TableName, queryFor: (isInForce: string) => string): string[] {
  return [queryFor(IN_FORCE[table]!), queryFor("1")];
}

/**
 * Returns the rows of the first query whose tables and columns are on the device. In the queries, names begin with `ZAVAZ__`,
 * whatever the org's namespace. An ordinary org lacks several of the tables, and the work order is priced without them. Any
 * other failure ends the pricing, since prices would be wrong.
 */
export async function read<Row extends object>(queries: string | string[], values: Values): Promise<Row[]> {
  let missing: unknown;
  // for tables whose rows are all in force, the last two queries are the same
  for (const query of new Set([queries].flat())) {
    try {
      return await ask<Row>(query, values);
    } catch (reason) {
      if (!IS_MISSING.test(String(reason))) throw reason;
      missing = `${query}: ${reason}`;
    }
  }
  logger().info(`Priced without what isn't on the device: ${missing}`);
  return [];
}

async function ask<Row extends object>(query: string, values: Values): Promise<Row[]> {
  if (values.some((value) => Array.isArray(value) && value.length === 0)) return [];
  return readOrRetry<Row>({ query: query.replaceAll("ZAVAZ__", packageName("")), queryBinds: values, async: true });
}

export function logger() {
  return KLOR.getLoggingService().getLogger("GET-PRICE");
}
