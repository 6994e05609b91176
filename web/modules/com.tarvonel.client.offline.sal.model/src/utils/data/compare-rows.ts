import type { DescribedField } from "../meta-data/describes.ts";
import type { FieldValues } from "../sync-data/change.ts";
import { COUNTED } from "../sync-data/counted-fields.ts";

/** A stored row. */
export type StoredRow = Record<string, string | number | null>;

export interface UpdatedValues {
  oldValues: FieldValues;
  newValues: FieldValues;
  isUpdated: boolean;
}

/** All ways in which a row says that there is no value. */
const EMPTY: unknown[] = [undefined, null, "", 0, false, "0", "false", "novalue", "null"];

/** The columns that differ, with their values on both sides and the record's id. In described fields 0 and "null" are values. */
export function compareRows(
  before: StoredRow,
  after: StoredRow,
  fields: readonly DescribedField[] = [],
): UpdatedValues {
  const described = new Set(fields.map(({ name }) => name));
  const oldValues: FieldValues = { Id: after["Id"] };
  const newValues: FieldValues = { Id: after["Id"] };
  let isUpdated = false;
  if (before[COUNTED]) oldValues[COUNTED] = before[COUNTED];
  for (const column of Object.keys(after)) {
    const form = (value: unknown) => (described.has(column) ? (value ?? "") : comparable(value));
    const [old, new_] = [form(before[column]), form(after[column])];
    if (column === "Id" || column === COUNTED || old === new_) continue;
    oldValues[column] = old;
    newValues[column] = new_;
    isUpdated = true;
  }
  return { oldValues, newValues, isUpdated };
}

/** The value, or the empty text for all that stands for none. */
export function comparable(value: unknown): unknown {
  return EMPTY.includes(value) ? "" : value;
}

/** What remains of a value in whatever form the server keeps it: letters and digits. */
export function wordsIn(value: unknown): string {
  return String(comparable(value))
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]/gu, "");
}
