import { answersField, answersIn, changedAnswers } from "../data/answers.ts";
import type { Change, FieldValues } from "./change.ts";

/** What the technician has changed in a record, by field. Each application logs it in a layout of its own. */
export interface Edits {
  /** What he has found there. */
  base: FieldValues;
  /** What he wants there. */
  mine: FieldValues;
}

/** As the application logs them. None where the whole record counts as changed. */
export function editsOf({ oldValues, newValues }: Pick<Change, "oldValues" | "newValues"> = {}): Edits {
  return { base: withoutId(oldValues), mine: withoutId(newValues) };
}

/**
 * A new record that was refused after a sending without an answer may have come down since, and stands here twice. Answers which
 * edits of the first copy go on in the second: not those that were taken back, and not where the second has got others.
 */
export function editsToCarryOver(first: Edits, second: Edits): Edits {
  const mine = Object.entries(first.mine).flatMap(([field, value]) => {
    if (value === first.base[field]) return [];
    if (!(field in second.mine)) return [[field, value] as const];
    if (field !== answersField()) return [];
    const answers = changedAnswers(second.base[field], second.mine[field]);
    return [[field, JSON.stringify({ ...answersIn(value), ...answers })] as const];
  });
  const base = mine.map(([field]) => [field, first.base[field] ?? ""]);
  return { base: Object.fromEntries(base), mine: Object.fromEntries(mine) };
}

function withoutId(values?: FieldValues | null): FieldValues {
  const { Id: _, ...others } = values ?? {};
  return others;
}
