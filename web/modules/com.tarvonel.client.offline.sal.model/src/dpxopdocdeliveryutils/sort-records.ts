import { NUMBER_TYPES } from "#lib/utils";
import type { SortEntry } from "../dpxdeliveryoperations/process-components.ts";
import type { DocumentRecord } from "../dpxopdocdeliveryoperations/requests.ts";
import { compareNames } from "../utils/alphabetical-order.ts";
import { numberedLast } from "../utils/records/numbered-last.ts";

/** One of the fields by which a document's records are sorted. */
export interface SortCriterion extends SortEntry {
  /** Another spelling of `queryField`. */
  queryfield?: string;
}

/**
 * Records that are equal in all criteria keep their order. Those without a value come first in both directions. Anything but "ASC"
 * means descending.
 */
export function sortRecords(records: readonly DocumentRecord[], criteria: readonly SortCriterion[]): DocumentRecord[] {
  return records.toSorted((a, b) => {
    for (const criterion of criteria) {
      const order = compare(valueFor(criterion, a), valueFor(criterion, b), criterion.sortingOrder === "ASC");
      if (order !== 0) return order;
    }
    return 0;
  });
}

/** Returns the relation and the field, if the criterion is about a related record. */
export function relatedField({ queryField, queryfield = queryField, dataType }: SortCriterion): string[] | undefined {
  const [, ...names] = /^([^.]+)\.(.+)$/.exec(queryfield ?? "") ?? [];
  return dataType === "REFERENCE" && names.length > 0 ? names : undefined;
}

function valueFor(criterion: SortCriterion, record: DocumentRecord): unknown {
  const { fieldAPIName, queryField, queryfield = queryField, dataType } = criterion;
  const [relation, field] = relatedField(criterion) ?? [];
  const own = fieldAPIName ?? queryfield ?? "";
  const value = relation
    ? (record[relation] as Partial<DocumentRecord> | undefined)?.[field!]
    : numberedLast(own, record[own]);
  if (typeof value !== "string") return value ?? undefined;
  if (!NUMBER_TYPES.includes(dataType?.toLowerCase() ?? "")) return value.toLowerCase();
  return value === "" ? undefined : Number(value); // whole numbers and empty values are stored as texts
}

function compare(a: unknown, b: unknown, isAscending: boolean): number {
  if (a === b) return 0;
  if (a === undefined) return -1;
  if (b === undefined) return 1;
  const areTexts = typeof a === "string" && typeof b === "string";
  const isBefore = areTexts ? compareNames(a, b) < 0 : (a as number) < (b as number);
  return isBefore === isAscending ? -1 : 1;
}
