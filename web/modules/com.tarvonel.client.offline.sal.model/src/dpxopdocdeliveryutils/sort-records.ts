import type { DocumentRecord } from "../dpxopdocdeliveryoperations/requests.ts";

/** By what the records of a document are sorted. */
export interface SortCriterion {
  fieldAPIName?: string;
  /** Of a field of a related record: "Relation.Name". */
  queryField?: string;
  queryfield?: string;
  dataType?: string;
  /** "ASC"; anything else is from the last to the first. */
  sortingOrder?: string;
}

/** What is equal in all criteria stays in its order, and what has no value comes first either way. */
export function sortRecords(records: readonly DocumentRecord[], criteria: readonly SortCriterion[]): DocumentRecord[] {
  return records.toSorted((a, b) => {
    for (const criterion of criteria) {
      const order = compare(valueFor(criterion, a), valueFor(criterion, b), criterion.sortingOrder === "ASC");
      if (order !== 0) return order;
    }
    return 0;
  });
}

function valueFor(
  { fieldAPIName, queryField, queryfield = queryField, dataType }: SortCriterion,
  record: DocumentRecord,
): unknown {
  const [relation = "", ...field] = (queryfield ?? "").split(".");
  const isRelated = dataType === "REFERENCE" && field.length > 0;
  const value = isRelated
    ? (record[relation] as Partial<DocumentRecord> | undefined)?.[field.join(".")]
    : record[fieldAPIName ?? relation];
  return typeof value === "string" ? value.toLowerCase() : (value ?? undefined);
}

function compare(a: unknown, b: unknown, isAscending: boolean): number {
  if (a === b) return 0;
  if (a === undefined) return -1;
  if (b === undefined) return 1;
  return (a as string) < (b as string) === isAscending ? -1 : 1;
}
