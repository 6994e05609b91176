/** How found records are sorted, which also decides which of many are shown. */
import { packageField } from "#lib/utils";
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
 * The fields to sort by, the most important first: what the technician has chosen, and then what the search is
 * configured for.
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
 * The SQL to sort by. Empty values stand together, however they are stored. Whole numbers are stored as texts, where 10
 * would come before 9. Choices are sorted by the words that the technician reads.
 */
export function sortKey({ fldDescribe, isNumber, ...path }: FieldPath): string {
  const value = `NULLIF(${shownAt(path)}, '')`;
  return isNumber ? `${value} + 0` : readable(value, fldDescribe);
}
