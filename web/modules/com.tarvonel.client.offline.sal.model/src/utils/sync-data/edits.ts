import { answersField, answersIn, changedAnswers } from "../data/fields/checklist-answers.ts";
import type { FieldValues, LoggedChange } from "./change.ts";
import type { Edit } from "./merge.ts";

/** The edit in a logged change. */
export function editIn({ oldValues, newValues, isSent }: Partial<LoggedChange> = {}): Edit {
  return { base: oldValues ?? {}, mine: newValues ?? {}, isOnItsWay: isSent };
}

/** One of two copies of a record. */
export interface Copy extends Edit {
  /** When the technician last typed into it. */
  changedAt?: string;
  /**
   * All versions of it that have been sent: any of them may have come back as the other copy. By default, only the one
   * that its edits are based on.
   */
  sent?: readonly FieldValues[];
}

/**
 * If the answer to the upload of a new record gets lost, the next download brings the server's copy, and the record is
 * on the device twice. Returns the edits of the first copy that the second one still needs: neither those that the
 * server has already, nor those to fields that were changed later in the second.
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
