import type { DescribedField } from "../meta-data/describes.ts";

/** Stands before the fields with what was typed there. */
export const CLOSED = "The office no longer takes what you have typed in these fields:";

export type ClosableField = Pick<DescribedField, "name" | "label" | "type"> & { updateable?: unknown };

/** The fields that the office has made read-only or hidden since. */
export function closedFields(
  before: readonly ClosableField[],
  now: { fields: readonly ClosableField[] },
): ClosableField[] {
  const open = new Set(now.fields.filter(({ updateable }) => updateable).map(({ name }) => name));
  return before.filter(({ name, updateable }) => updateable && !open.has(name));
}
