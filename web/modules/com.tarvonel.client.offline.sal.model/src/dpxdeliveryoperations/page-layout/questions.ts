import { packageField, setPackageField } from "#lib/utils";
import { sql } from "#lib/utils/sql";
import type { Row } from "../../tables.ts";
import type { PageDescription } from "../page-layout.ts";
import { execQuery } from "../query.ts";
import { fieldsIn } from "./sections.ts";

type Question = Row<"SFQuestionBank"> & Pick<Row<"SFQBResponseSet">, "Response_Set_Values">;

/** The names that pages use for the columns. */
const NAMES: Partial<Record<keyof Question, string>> = {
  Short_Name: "shortname",
  Scale: "scale",
  Response_Type: "responseType",
  QuestionJSON: "questionJSON",
  QuestionID: "questionID",
  Question: "question",
  Precision: "precision",
  Length: "length",
  Help_URL: "helpURL",
  Description: "description",
  Id: "id",
  Name: "name",
  Response_Set_Values: "responseSetValues",
  Response_Set: "responseSet",
  CreatedBy: "createdBy",
  CurrencyIsoCode: "currencyIsoCode",
  LastModifiedBy: "lastModifiedBy",
};

/** Adds the questions of a checklist, with the answers to choose from, to the page's fields. */
export async function addQuestions({ header }: PageDescription): Promise<void> {
  const fields = fieldsIn(header.sections);
  const ids = fields.flatMap((field) => packageField(field, "Question__c") || []);
  if (ids.length === 0) return;
  const query = sql`SELECT SFQuestionBank.*, Response_Set_Values FROM SFQuestionBank
    LEFT JOIN SFQBResponseSet ON SFQBResponseSet.Id = Response_Set WHERE SFQuestionBank.Id IN (${ids})`;
  const questions = await execQuery<Question>({ query });
  for (const [at, field] of fields.entries()) {
    const id = packageField(field, "Question__c");
    const question = questions.find(({ Id }) => Id === id);
    const timesBefore = fields.slice(0, at).filter((other) => packageField(other, "Question__c") === id).length;
    const info = question && infoOf({ ...question, QuestionID: answerName(question.QuestionID, timesBefore) });
    setPackageField(field, "QuestionInfoJSON__c", info ? JSON.stringify(info) : null);
  }
}

/**
 * Returns the name under which an answer is stored. If a checklist asks a question several times, such as once for each
 * floor, each of them has its own name.
 */
function answerName(questionId: string, timesBefore: number): string {
  return timesBefore > 0 ? `${questionId}_${timesBefore + 1}` : questionId;
}

function infoOf(question: Question): object {
  const { Id: questionID, Response_Set_Values: answers } = question;
  // a checklist is stored with its page, and many questions hardly fit into that field: leave out empty values
  const columns = Object.entries(NAMES).map(([column, name]) => [
    name,
    question[column as keyof Question] || undefined,
  ]);
  return {
    question: { ...Object.fromEntries(columns), active: true },
    questionResponses: (answers ?? "")
      .split(";")
      // people also write "Yes; No", with a blank
      .map((response, sequence) => ({ questionID, response: response.trim(), sequence }))
      .filter(({ response }) => response),
  };
}
