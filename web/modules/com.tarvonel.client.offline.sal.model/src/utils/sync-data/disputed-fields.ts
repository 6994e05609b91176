/** Fields about which the technician is being asked, since others have changed them, too. */
import { ANSWERS, answersField, isSameAnswer } from "../data/fields/checklist-answers.ts";
import { READINGS, readingsField } from "../data/fields/machine-readings.ts";
import { type Disputed, type Edit, isSame } from "./merge.ts";

/** A field, or a part of one: an answer of a checklist, or a reading of a machine. */
export interface Place {
  field: string;
  part?: string;
  value: unknown;
}

export function placesIn(disputed: Disputed): Place[] {
  return Object.entries(disputed).flatMap(([field, value]): Place[] => {
    const isWhole = !value || typeof value !== "object";
    return isWhole ? [{ field, value }] : Object.entries(value).map(([part, each]) => ({ field, part, value: each }));
  });
}

/** The value of such a place in a record. */
export function valueAt({ field, part }: Omit<Place, "value">, record: Record<string, unknown>): unknown {
  return part === undefined ? record[field] : partsIn(field, record[field])?.get(part);
}

/** What the technician wants to be different from the server's values, in the form of disputed fields. */
export function changedIn({ base, mine }: Edit): Disputed {
  const changed = Object.entries(mine).filter(([field, value]) => field !== "Id" && !isSame(value, base[field]));
  return Object.fromEntries(
    changed.map(([field, value]) => {
      const parts = partsIn(field, value);
      const before = partsIn(field, base[field]);
      if (!parts) return [field, value];
      return [field, Object.fromEntries([...parts].filter(([part, each]) => !isSameAnswer(each, before?.get(part))))];
    }),
  );
}

/** Leaves out what the edits no longer want to be different from the server's value. */
export function stillDisputed(disputed: Disputed, edits: readonly Edit[]): Disputed {
  const open = edits.flatMap((edit) => placesIn(changedIn(edit)));
  const isOpen = ({ field, part }: Place) =>
    open.some((place) => place.field === field && (part === undefined || place.part === part));
  const left = Object.entries(disputed).filter(([field, value]) => placesIn({ [field]: value }).some(isOpen));
  return Object.fromEntries(left);
}

/** The parts of a field whose parts count like fields. Undefined for other fields, and for a text that can't be read. */
function partsIn(field: string, text: unknown): Map<string, unknown> | undefined {
  const read = { [answersField()]: ANSWERS.read, [readingsField()]: READINGS.read }[field];
  try {
    return read?.(text);
  } catch {
    return undefined;
  }
}
