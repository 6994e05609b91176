/**
 * The answers of a checklist. They are stored as one text, but people answer its questions side by side, just as they
 * change the fields of a record. So a save puts only the changed answers into the text, and leaves the rest of it alone.
 */

import { packageName } from "#lib/utils";
import { type Sql, sql } from "#lib/utils/sql";
import type { Parts } from "../../sync-data/merge.ts";
import { storedPart } from "../writing/column-values.ts";

export type Answers = Record<string, unknown>;

/** The prefix of the keys of drafts that hold answers. */
export const ANSWER_INPUT = "CHECKLIST_ANSWERS.";

export function answersField(): string {
  return packageName("ChecklistJSON__c");
}

/**
 * The fields that a checklist fills by itself: where it was left, and who has completed it. The technician is never
 * asked about differences in them.
 */
export function notesInChecklists(): string[] {
  return ["ChecklistMetaJSON__c", "Completed_By__c", "Completed_On__c"].map(packageName);
}

/** The answers in a text, by question. None if the text can't be read. */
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

/** The answers of the later text that differ from the earlier one. */
export function changedAnswers(earlier: unknown, later: unknown): Answers {
  const before = answersIn(earlier);
  return Object.fromEntries(
    Object.entries(answersIn(later)).filter(([question, answer]) => !isSameAnswer(answer, before[question])),
  );
}

/** If one text lacks an answer, the other's counts: answers are never deleted. */
export const ANSWERS: Parts = {
  read: (text) => new Map(Object.entries(answersIn(text))),
  write: (text, answers, own) =>
    JSON.stringify({ ...answersIn(own), ...answersIn(text), ...Object.fromEntries(answers) }),
};

/** The answers to questions that the office no longer asks. */
export function lostAnswers(answers: Answers, asked: readonly string[]): string[] {
  const lost = Object.keys(answers).filter((question) => !asked.includes(question));
  return lost.map((question) => String(storedPart(answers[question]) ?? "")).filter((text) => text.trim());
}

/**
 * The SQL that puts answers into the text of a column, or of another expression. `otherwise` is the value if that text
 * isn't JSON.
 */
export function withAnswers(stored: Sql, answers: Answers, otherwise = stored): Sql {
  // the appended '' keeps it a text, even within another JSON function
  const together = sql`json_patch(${stored}, ${JSON.stringify(answers)}) || ''`;
  return sql`CASE WHEN json_valid(${stored}) THEN ${together} ELSE ${otherwise} END`;
}
