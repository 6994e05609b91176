import { KLOR, packageName } from "#lib/utils";
import type { SqlValue } from "#lib/utils/sql-literal";
import { execQuery } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import type { Selection } from "./selections.ts";

/** One for each "?"; a list stands for any of its values. */
type Values = readonly (SqlValue | readonly SqlValue[])[];

/** Rows of a selection. With a currency, only those in it. */
export function select<Selected extends object>(
  { table, columns }: Selection<Selected>,
  where: string,
  values: Values,
  currency = "",
): Promise<Selected[]> {
  const query = `SELECT ${columns.join(", ")} FROM ${table} WHERE ${where}`;
  return currency ? read(`${query} AND CurrencyIsoCode = ?`, [...values, currency]) : read(query, values);
}

/**
 * Runs a query in which names begin with `ZAVAZ__`, whatever the org's namespace. An ordinary org lacks several of the
 * tables, so what can't be read counts as not there, and the work order is priced without it.
 */
export async function read<Row extends object>(query: string, values: Values): Promise<Row[]> {
  if (values.some((value) => Array.isArray(value) && value.length === 0)) return [];
  const text = query.replaceAll("ZAVAZ__", packageName(""));
  try {
    return await execQuery<Row>({ query: text, queryBinds: values, async: true });
  } catch (reason) {
    logger().error(`Priced without what could not be read: ${text}: ${reason}`);
    return [];
  }
}

export function logger() {
  return KLOR.getLoggingService().getLogger("GET-PRICE");
}
