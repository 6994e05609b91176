import type { DescribedField } from "../../meta-data/describes.ts";
import type { FieldValues } from "../../sync-data/change.ts";
import { COUNTED } from "../../sync-data/counted-fields.ts";
import { withBothEnds } from "../fields/both-ends.ts";

/** A stored row. */
export type StoredRow = Record<string, string | number | null>;

export interface UpdatedValues {
  oldValues: FieldValues;
  newValues: FieldValues;
  isUpdated: boolean;
}

/** All values that mean "no value" in a row. */
const EMPTY: unknown[] = [undefined, null, "", 0, false, "0", "false", "novalue", "null"];

/** The columns that differ, with both values and the record's id. In described fields, 0 and "null" count as values. */
export function compareRows(
  before: StoredRow,
  after: StoredRow,
  fields: readonly DescribedField[] = [],
): UpdatedValues {
  const described = new Set(fields.map(({ name }) => name));
  const valueIn = (row: StoredRow, column: string) =>
    described.has(column) ? (row[column] ?? "") : comparable(row[column]);
  const { Id, [COUNTED]: counted, ...others } = after;
  const changed = Object.entries(others).filter(([column]) => valueIn(before, column) !== valueIn(after, column));
  const columns = Object.keys(withBothEnds(Object.fromEntries(changed), others));
  const valuesOf = (row: StoredRow) => Object.fromEntries(columns.map((column) => [column, valueIn(row, column)]));
  return {
    oldValues: { Id, ...(before[COUNTED] && { [COUNTED]: before[COUNTED] }), ...valuesOf(before) },
    newValues: { Id, ...valuesOf(after) },
    isUpdated: changed.length > 0,
  };
}

/** Returns the value, or the empty text if it means "no value". */
export function comparable(value: unknown): unknown {
  return EMPTY.includes(value) ? "" : value;
}

/** The letters and digits of a value. They stay the same, whatever form the server keeps it in. */
export function wordsIn(value: unknown): string {
  return String(comparable(value))
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]/gu, "");
}
