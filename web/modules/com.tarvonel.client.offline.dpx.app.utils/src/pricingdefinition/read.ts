import { KLOR, packageName } from "#lib/utils";
import type { SqlValue } from "#lib/utils/sql-literal";
import { readOrRetry } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import type { Selection } from "./selections.ts";

/** How rows say that they still hold. */
const IS_ACTIVE = /(IsActive|ZAVAZ__Active__c) = 'true'|ZAVAZ__Inactive_Date__c = ''/;

/** How the database says that it has no such thing, as against not being able to read it. */
const IS_MISSING = /no such (table|column)/;

/** What a rate is for, and prices themselves. Without them, hourly rates would be charged once, and parts cost nothing. */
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
  const queryFor = (columns: string) => `SELECT ${columns} FROM ${table} WHERE ${condition} ORDER BY Id COLLATE BINARY`;
  try {
    return await ask<Selected>(queryFor(columns.join(", ")), asked);
  } catch (reason) {
    if (!IS_MISSING.test(String(reason))) throw reason;
    // fields that the office hides from technicians have no column here; most count as empty
    const needed = columns.filter((column) => DECISIVE.includes(column));
    return read<Selected>(queryFor(["*", ...needed].join(", ")), asked);
  }
}

/**
 * Runs a query in which names begin with `ZAVAZ__`, whatever the org's namespace. An ordinary org lacks several of the
 * tables, and the work order is priced without them. Any other failure ends the pricing: it would give wrong prices.
 */
export async function read<Row extends object>(query: string, values: Values): Promise<Row[]> {
  try {
    return await ask<Row>(query, values);
  } catch (reason) {
    if (!IS_MISSING.test(String(reason))) throw reason;
    // where the office hides from technicians whether rows still hold, all of them do
    if (IS_ACTIVE.test(query)) return read(query.replace(IS_ACTIVE, "1"), values);
    logger().info(`Priced without what isn't on the device: ${query}: ${reason}`);
    return [];
  }
}

async function ask<Row extends object>(query: string, values: Values): Promise<Row[]> {
  if (values.some((value) => Array.isArray(value) && value.length === 0)) return [];
  return readOrRetry<Row>({ query: query.replaceAll("ZAVAZ__", packageName("")), queryBinds: values, async: true });
}

export function logger() {
  return KLOR.getLoggingService().getLogger("GET-PRICE");
}
