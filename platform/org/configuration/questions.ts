import type { Rows } from "#org/configuration/row";
import { readData } from "#org/data-files";

interface Question {
  asks: string;
  type: string;
  answers?: string;
  length?: number;
  precision?: number;
  scale?: number;
}

const { questions, answers } = readData<{ questions: Record<string, Question>; answers: Record<string, string> }>(
  "configuration/questions",
);

export function questionRows(): Rows<"SFQuestionBank"> {
  return Object.entries(questions).map(([Id, { asks, type, answers: set, length, precision, scale }]) => ({
    Id,
    Name: Id,
    Question: asks,
    QuestionID: Id,
    Response_Type: type,
    Response_Set: set,
    Length: length?.toString(),
    Precision: precision?.toString(),
    Scale: scale?.toString(),
  }));
}

export function answerRows(inWords: (english: string) => string): Rows<"SFQBResponseSet"> {
  return Object.entries(answers).map(([Id, set]) => ({
    Id,
    Response_Set_Values: set.split(";").map(inWords).join(";"),
  }));
}

/** "Yes;No" */
export function answersOf(set = ""): string {
  return answers[set] ?? "";
}
