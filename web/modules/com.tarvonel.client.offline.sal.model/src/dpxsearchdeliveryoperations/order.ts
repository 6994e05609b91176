/** Sorts the found records. If there are too many, the order also decides which ones are shown. */

import { packageField } from "#lib/utils";
import { type Sql, sql } from "#lib/utils/sql";
import { readable } from "../dpxsearchutils/choices.ts";
import type { SearchedObject, SearchFieldRow } from "../dpxsearchutils/definition-format.ts";
import { keyOfRow } from "../dpxsearchutils/field-key.ts";
import { type FieldPath, shownAt } from "./field-path.ts";
import type { ResultOrder } from "./requests.ts";

export interface SortedField {
  row: SearchFieldRow;
  direction: "ASC" | "DESC";
}

/**
 * Returns the fields to sort by, the most important first: the one that the technician has chosen, then the configured
 * ones.
 */
export function sortedFields({ fields }: Readonly<SearchedObject>, chosen?: ResultOrder): SortedField[] {
  const uses = (use: string) =>
    fields.filter(
      (row) => !packageField(row, "Operator__c") && packageField(row, "Search_Object_Field_Type__c") === use,
    );
  const shown = uses("Result").filter((row) => keyOfRow(row) === chosen?.property);
  return [
    ...shown.map((row) => ({ row, direction: chosen?.direction === "DESC" ? ("DESC" as const) : ("ASC" as const) })),
    ...uses("OrderBy").map((row) => ({
      row,
      direction: packageField(row, "Sort_Order__c") === "Ascending" ? ("ASC" as const) : ("DESC" as const),
    })),
  ];
}

/**
 * Returns the SQL to sort by. Empty values are kept together, whether they are stored as NULL or as empty texts. Whole
 * numbers are stored as texts, in which 10 would come before 9. Choices are sorted by their labels.
 */
export function sortKey({ fldDescribe, isNumber, ...path }: FieldPath): Sql {
  const value = sql`NULLIF(${shownAt(path)}, '')`;
  return isNumber ? sql`${value} + 0` : readable(value, fldDescribe);
}
