import type { DescribedField } from "../meta-data/describes.ts";
import type { FieldValues } from "./change.ts";

/** The names of the fields follow, with what was typed there. */
export const CLOSED = "The office no longer takes what you have typed in these fields:";

/** In the cache: what the device has to remember of closed fields until everything has gone up. */
export const CLOSED_FIELDS = "CLOSED_FIELDS";

export type ClosableField = Pick<DescribedField, "name" | "label" | "type"> & { updateable?: unknown };

/** What the technician reads of closed fields. */
export function lossOf(closed: readonly ClosableField[], typed: FieldValues): string {
  return `${CLOSED} ${typedWords(closed, typed)}`;
}

export function typedWords(fields: readonly ClosableField[], typed: FieldValues): string {
  return fields.map(({ name, label }) => `${label} "${typed[name] ?? ""}"`).join(", ");
}

/** The fields that the office has made read-only or hidden since. */
export function closedFields(
  before: readonly ClosableField[],
  now: { fields: readonly ClosableField[] },
): ClosableField[] {
  const open = new Set(now.fields.filter(({ updateable }) => updateable).map(({ name }) => name));
  return before.filter(({ name, updateable }) => updateable && !open.has(name));
}
