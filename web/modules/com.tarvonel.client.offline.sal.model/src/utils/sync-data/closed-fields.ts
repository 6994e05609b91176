import type { DescribedField } from "../meta-data/describes.ts";
import type { FieldValues } from "./change.ts";
import { CLOSED } from "./notices.ts";

/** The cache key for what the device has to remember about closed fields until everything has been sent. */
export const CLOSED_FIELDS = "CLOSED_FIELDS";

export type ClosableField = Pick<DescribedField, "name" | "label" | "type"> & { updateable?: unknown };

/** Tells the technician what they had typed into closed fields. */
export function lossOf(closed: readonly ClosableField[], typed: FieldValues): string {
  return `${CLOSED} ${typedWords(closed, typed)}`;
}

export function typedWords(fields: readonly ClosableField[], typed: FieldValues): string {
  return fields.map(({ name, label }) => `${label} "${typed[name] ?? ""}"`).join(", ");
}

/** The fields that the office has made read-only or hidden in the meantime. */
export function closedFields(
  before: readonly ClosableField[],
  now: { fields: readonly ClosableField[] },
): ClosableField[] {
  const open = new Set(now.fields.filter(({ updateable }) => updateable).map(({ name }) => name));
  return before.filter(({ name, updateable }) => updateable && !open.has(name));
}
