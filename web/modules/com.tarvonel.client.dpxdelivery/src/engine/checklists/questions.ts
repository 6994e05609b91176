/** A checklist's questions. They stand in its layout, each in the place of a field. */
import { isEmpty, KLOR, packageField } from "#lib/utils";
import type { WrappedValue } from "#modules/com.tarvonel.client.data/src/impl";
import type {
  LayoutField,
  TransactionField,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";

/** Its name is the question's id, its label the question. */
export interface Question extends TransactionField {
  dataType: "question";
  /** In small letters, such as "number" or "radio button". */
  questionType: string;
  /** The answers to choose from. */
  picklistValues: { label: string; value: string }[];
}

/** As the layout holds it. Numbers may be texts. */
interface QuestionInfo {
  question: {
    questionID: string;
    question: string;
    responseType?: string | null;
    length?: string | number | null;
    precision?: string | number | null;
    scale?: string | number | null;
  };
  /** Some that were begun elsewhere than on a device have none where nobody chooses. */
  questionResponses?: { response: string; sequence?: number }[] | null;
}

/** What rules and formulas take the answers for. All others are texts. */
const TYPES: Record<string, string> = { number: "double", date: "date", datetime: "datetime" };

/** Nothing for a field that asks nothing. */
export function questionIn({ fieldDetail }: LayoutField): Question | undefined {
  const { question, questionResponses } = KLOR.toObject<Partial<QuestionInfo>>(
    packageField(fieldDetail, "QuestionInfoJSON__c") || {},
  );
  if (!question?.questionID) return undefined;
  const questionType = question.responseType?.toLowerCase() ?? "";
  const responses = [...(questionResponses ?? [])].sort((a, b) => (a.sequence ?? 0) - (b.sequence ?? 0));
  return {
    name: question.questionID,
    label: question.question,
    dataType: "question",
    accessible: true,
    type: TYPES[questionType],
    questionType,
    length: Number(question.length) || 0,
    precision: Number(question.precision) || 0,
    scale: Number(question.scale) || 0,
    picklistValues: responses.map(({ response }) => ({ label: response, value: response })),
  };
}

/** At least: readings have decimals, also where the office has planned for whole numbers. */
export const DECIMALS_OF_READINGS = 2;

/** To how many decimals a field's numbers are stored; nothing where they stay as they are. */
export function decimalsIn({ dataType, type, scale }: TransactionField): number | undefined {
  if (dataType !== "question") return scale;
  return type === "double" ? Math.max(DECIMALS_OF_READINGS, scale ?? 0) : undefined;
}

/** An answer as it is stored. A zero and an empty box are answers, too; those of radio buttons are stored as pairs. */
export function answerTo({ questionType }: Question, value: unknown): unknown {
  const { fieldvalue } = (value ?? {}) as Partial<WrappedValue>;
  if (!fieldvalue || questionType === "radio button") return value ?? "";
  return isEmpty(fieldvalue.key) ? (fieldvalue.value ?? "") : fieldvalue.key;
}
