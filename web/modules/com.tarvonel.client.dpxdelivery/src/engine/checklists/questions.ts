/** A checklist's questions, which its layout has instead of fields. */
import { isEmpty, KLOR, packageField } from "#lib/utils";
import type { WrappedValue } from "#modules/com.tarvonel.client.data/src/impl";
import type {
  LayoutField,
  TransactionField,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";

/** A question described like a field: its name is the question's id, its label the text of the question. */
export interface Question extends TransactionField {
  dataType: "question";
  /** In lower case, such as "number" or "radio button". */
  questionType: string;
  /** The answers to choose from. */
  picklistValues: (QuestionResponse & { label: string; value: string })[];
}

/** An answer as the layout holds it. */
interface QuestionResponse {
  questionID?: string;
  response: string;
  sequence?: number;
}

/** The question as the layout holds it. Numbers may arrive as text. */
interface QuestionInfo {
  question: {
    questionID: string;
    question: string;
    responseType?: string | null;
    length?: string | number | null;
    precision?: string | number | null;
    scale?: string | number | null;
    /** False for a question that nobody is asked any more. */
    active?: boolean;
  };
  /** Checklists written by other programs may have none for questions without choices. */
  questionResponses?: QuestionResponse[] | null;
}

/** The data types of answers for rules and formulas, by question type. All others are texts. */
const TYPES: Record<string, string> = { number: "double", date: "date", datetime: "datetime" };

/** Returns nothing for a field without a question. */
export function questionIn({ fieldDetail }: LayoutField): Question | undefined {
  const { question, questionResponses } = KLOR.toObject<Partial<QuestionInfo>>(
    packageField(fieldDetail, "QuestionInfoJSON__c") || {},
  );
  if (!question?.questionID) return undefined;
  const questionType = question.responseType?.toLowerCase() ?? "";
  const responses = [...(questionResponses ?? [])].sort((a, b) => (a.sequence ?? 0) - (b.sequence ?? 0));
  return {
    ...question, // for other modules
    name: question.questionID,
    label: question.question,
    dataType: "question",
    accessible: question.active !== false,
    type: TYPES[questionType],
    questionType,
    length: Number(question.length) || 0,
    precision: Number(question.precision) || 0,
    scale: Number(question.scale) || 0,
    picklistValues: responses.map((each) => ({ ...each, label: each.response, value: each.response })),
  };
}

/** Answers keep at least two decimals: meter readings have some even where the office expected whole numbers. */
export const DECIMALS_OF_READINGS = 2;

/** The number of decimals with which a field is stored; nothing if its value isn't rounded. */
export function decimalsIn({ dataType, type, scale }: TransactionField): number | undefined {
  if (dataType !== "question") return scale;
  return type === "double" ? Math.max(DECIMALS_OF_READINGS, scale ?? 0) : undefined;
}

/** An answer in the form in which it is stored. A zero and an unticked box are answers, too. Radio buttons store a pair. */
export function answerTo({ questionType }: Question, value: unknown): unknown {
  const { fieldvalue } = (value ?? {}) as Partial<WrappedValue>;
  if (!fieldvalue || questionType === "radio button") return value ?? "";
  return isEmpty(fieldvalue.key) ? (fieldvalue.value ?? "") : fieldvalue.key;
}
