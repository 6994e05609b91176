import { answersField, answersIn, changedAnswers } from "../data/fields/checklist-answers.ts";
import type { FieldValues, LoggedChange } from "./change.ts";
import type { Edit } from "./merge.ts";

/** As the application logs it. */
export function editIn({ oldValues, newValues, isSent }: Partial<LoggedChange> = {}): Edit {
  return { base: oldValues ?? {}, mine: newValues ?? {}, isOnItsWay: isSent };
}

/** One of two copies of a record. */
export interface Copy extends Edit {
  /** When the technician has last typed into it. */
  changedAt?: string;
  /** What has gone up of it, if not just what its edits begin at: any version may have come down as the other copy. */
  sent?: readonly FieldValues[];
}

/**
 * A new record that was refused after a sending without an answer may have come down since, and stands here twice. Answers which
 * edits of the first copy go on in the second: not those that the server has got as they are, and not where the second has later ones.
 */
export function editsToCarryOver(first: Copy, second: Copy): Edit {
  const { sent = [first.base] } = first;
  const hasArrived = (field: string, value: unknown) => sent.every((each) => textOf(each[field]) === textOf(value));
  const isLater = String(first.changedAt) > String(second.changedAt);
  const mine = Object.entries(first.mine).flatMap(([field, value]) => {
    if (field === "Id" || hasArrived(field, value)) return [];
    if (isLater || !(field in second.mine)) return [[field, value] as const];
    if (field !== answersField()) return [];
    const answers = changedAnswers(second.base[field], second.mine[field]);
    return [[field, JSON.stringify({ ...answersIn(value), ...answers })] as const];
  });
  const base = mine.map(([field]) => [field, first.base[field] ?? ""]);
  return { base: Object.fromEntries(base), mine: Object.fromEntries(mine) };
}

function textOf(value: unknown): string {
  return String(value ?? "");
}
