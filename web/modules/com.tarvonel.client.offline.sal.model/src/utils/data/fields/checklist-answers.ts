/**
 * The answers of a checklist are stored as one text, but people answer its questions side by side, as they change the fields
 * of a record: what one of them has changed is put into what is there, and the rest of it stays.
 */
import { packageName } from "#lib/utils";
import { type Sql, sqlLiteral } from "#lib/utils/sql-literal";
import type { Parts } from "../../sync-data/merge.ts";
import { storedPart } from "../writing/column-values.ts";

export type Answers = Record<string, unknown>;

/** Begins the keys of drafts that hold answers. */
export const ANSWER_INPUT = "CHECKLIST_ANSWERS.";

export function answersField(): string {
  return packageName("ChecklistJSON__c");
}

/** What a checklist notes by itself: where it was left, and who has completed it. That is nothing to decide about. */
export function notesInChecklists(): string[] {
  return ["ChecklistMetaJSON__c", "Completed_By__c", "Completed_On__c"].map(packageName);
}

/** Nothing in a text that can't be read. */
export function answersIn(text: unknown): Answers {
  try {
    const answers = JSON.parse(String(text));
    return answers && typeof answers === "object" ? answers : {};
  } catch {
    return {};
  }
}

export function isSameAnswer(one: unknown, other: unknown): boolean {
  return String(storedPart(one) ?? "") === String(storedPart(other) ?? "");
}

/** Those of the later text that say something else than the earlier one. */
export function changedAnswers(earlier: unknown, later: unknown): Answers {
  const before = answersIn(earlier);
  return Object.fromEntries(
    Object.entries(answersIn(later)).filter(([question, answer]) => !isSameAnswer(answer, before[question])),
  );
}

/** What was left alone may be missing elsewhere: there nobody has taken it away. */
export const ANSWERS: Parts = {
  read: (text) => new Map(Object.entries(answersIn(text))),
  write: (text, answers, own) =>
    JSON.stringify({ ...answersIn(own), ...answersIn(text), ...Object.fromEntries(answers) }),
};

/** What somebody has answered to questions that the office no longer asks. */
export function lostAnswers(answers: Answers, asked: readonly string[]): string[] {
  const lost = Object.keys(answers).filter((question) => !asked.includes(question));
  return lost.map((question) => String(storedPart(answers[question]) ?? "")).filter((text) => text.trim());
}

/** Puts answers into the text that a column or another expression holds; `otherwise` stands where it holds none. */
export function withAnswers(stored: string, answers: Answers, otherwise = stored): Sql {
  // as a text, also where another object takes it in
  const together = `json_patch(${stored}, ${sqlLiteral(JSON.stringify(answers))}) || ''`;
  return `CASE WHEN json_valid(${stored}) THEN ${together} ELSE ${otherwise} END`;
}
