import { KLOR, packageName } from "#lib/utils";
import type { SqlValue } from "#lib/utils/sql-literal";
import type { TableName } from "#modules/com.tarvonel.client.offline.sal.model/src/tables";
import { readOrRetry } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import type { Selection } from "./selections.ts";

/** How the rows of a table say that they are still in force. */
const IN_FORCE: Partial<Record<TableName, string>> = {
  Pricebook2: "IsActive = 'true'",
  PricebookEntry: "IsActive = 'true'",
  ZAVAZ__Service_Pricebook__c: "ZAVAZ__Active__c = 'true'",
  ZAVAZ__Parts_Pricing__c: "ZAVAZ__Active__c = 'true'",
  ZAVAZ__Parts_Discount__c: "ZAVAZ__Active__c = 'true'",
  ZAVAZ__Entitlement_History__c: "ZAVAZ__Inactive_Date__c = ''",
};

/** How the database says that it has no such thing, as against not being able to read it. */
const IS_MISSING = /no such (table|column)/;

/**
 * Columns that tell what a rate is for, and prices themselves. Without them, hourly rates would be charged once, and
 * parts would cost nothing.
 */
const DECISIVE = [
  "ZAVAZ__Unit__c",
  "ZAVAZ__Rate_Type__c",
  "UnitPrice",
  "ZAVAZ__Price_Per_Unit__c",
  "ZAVAZ__Regular_Rate__c",
];

/** One for each "?"; a list stands for any of its values. */
type Values = readonly (SqlValue | readonly SqlValue[])[];

/** Rows of a selection; with a currency, only those in it. The oldest come first: often the first that fits counts. */
export async function select<Selected extends object>(
  { table, columns }: Selection<Selected>,
  where: string,
  values: Values,
  currency = "",
): Promise<Selected[]> {
  const [condition, asked] = currency ? [`${where} AND CurrencyIsoCode = ?`, [...values, currency]] : [where, values];
  const queryFor = (columns: readonly string[], and = "") =>
    `SELECT ${columns.join(", ")} FROM ${table} WHERE ${condition}${and} ORDER BY Id COLLATE BINARY`;
  // fields that the office hides from technicians have no column here; most count as empty
  const leastColumns = ["*", ...columns.filter((column) => DECISIVE.includes(column))];
  const isInForce = IN_FORCE[table] && ` AND ${IN_FORCE[table]}`;
  return read([queryFor(columns, isInForce), queryFor(leastColumns, isInForce), queryFor(leastColumns)], asked);
}

/** A query for the rows that are in force, and one for all: these count where the office hides from technicians which ones are. */
export function inForce(table: TableName, queryFor: (isInForce: string) => string): string[] {
  return [queryFor(IN_FORCE[table]!), queryFor("1")];
}

/**
 * Answers the first of these queries whose tables and columns are on the device. Names begin with `ZAVAZ__` in them, whatever the org's
 * namespace. An ordinary org lacks several of the tables, and the work order is priced without them. Any other failure ends the
 * pricing: it would give wrong prices.
 */
export async function read<Row extends object>(queries: string | string[], values: Values): Promise<Row[]> {
  let missing: unknown;
  for (const query of [queries].flat()) {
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
