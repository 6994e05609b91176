import type { Sql } from "#lib/utils/sql";
import {
  compareWithDay,
  not,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations/lookup/criteria/sql";
import { valueMeantBy } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxsearchdeliveryoperations/operand";
import { compare, signOf } from "./comparison.ts";
import { momentIn } from "./machine-field.ts";

/**
 * Compares a field of this type. For dates and times, the office may write "Today" and the like, which follow the technician's
 * clock.
 */
export function compareByType(
  type: string,
  condition: string | undefined,
  column: Sql,
  value: string,
): Sql | undefined {
  if (type === "date") return compare(condition, column, valueMeantBy(value, type));
  if (type === "datetime") return compareMoment(condition, momentIn(column), valueMeantBy(value, type));
  return compare(condition, column, value);
}

/** A date without a time means the technician's whole day, from midnight to midnight. */
function compareMoment(condition: string | undefined, moment: Sql, value: string): Sql | undefined {
  if (!/^\d{4}-\d\d-\d\d$/.test(value)) return compare(condition, moment, value);
  const sign = signOf(condition);
  if (sign === "!=") return not(compareWithDay(moment, "=", value));
  return sign ? compareWithDay(moment, sign, value) : compare(condition, moment, value);
}
