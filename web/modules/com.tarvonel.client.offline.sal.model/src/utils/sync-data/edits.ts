import { answersField, answersIn, changedAnswers } from "../data/answers.ts";
import type { LoggedChange } from "./change.ts";
import type { Edit } from "./merge.ts";

/** As the application logs it. */
export function editIn({ oldValues, newValues, isSent }: Partial<LoggedChange> = {}): Edit {
  return { base: oldValues ?? {}, mine: newValues ?? {}, isOnItsWay: isSent };
}

/**
 * A new record that was refused after a sending without an answer may have come down since, and stands here twice. Answers which
 * edits of the first copy go on in the second: not those that were taken back, and not where the second has got others.
 */
export function editsToCarryOver(first: Edit, second: Edit): Edit {
  const mine = Object.entries(first.mine).flatMap(([field, value]) => {
    if (field === "Id" || value === first.base[field]) return [];
    if (!(field in second.mine)) return [[field, value] as const];
    if (field !== answersField()) return [];
    const answers = changedAnswers(second.base[field], second.mine[field]);
    return [[field, JSON.stringify({ ...answersIn(value), ...answers })] as const];
  });
  const base = mine.map(([field]) => [field, first.base[field] ?? ""]);
  return { base: Object.fromEntries(base), mine: Object.fromEntries(mine) };
}
