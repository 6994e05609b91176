/*
 * Turns the disputed places of one record into a label and a readable text each, in the order in
 * which the places came. A place without a part is a field of the record. One with a part is an
 * answer if its field holds the checklist's answers, and otherwise a reading. Field descriptions
 * and questions are loaded first, references are then replaced by names in a single call, and
 * after that each place is worded without further queries.
 */
import { sql } from "#lib/utils/sql";
import { choicesOf } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxsearchutils/choices";
import type { Row } from "#modules/com.tarvonel.client.offline.sal.model/src/tables";
import { answersField } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/fields/checklist-answers";
import { getAllReferences } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/reading/references";
import {
  type DescribedField,
  shareFields,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/describes";
import { execQuery } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import type { Place } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/disputed-fields";
import { cellText } from "#toolkit/fields/cell-texts";

type Question = Pick<Row<"SFQuestionBank">, "QuestionID" | "Question" | "Response_Type">;

interface Words {
  /** Empty if the technician can't see the field. */
  label: string;
  text: string;
}

/** Names the fields of a record, the questions of a checklist or the readings of a machine, and formats their values. */
export async function inWords(places: readonly Place[], Id: string, objectName: string): Promise<Words[]> {
  if (places.length === 0) return [];
  const [fields, questions] = await Promise.all([shareFields(objectName), readQuestions(places)]);
  const values: Record<string, unknown> = { Id };
  // Parts of the same field overwrite each other here, which does no harm: their text is taken
  // from the place itself, and only whole fields are looked up in the result.
  for (const { field, value } of places) values[field] = value;
  const [named] = await getAllReferences({ data: [values], replaceReferenceWithString: true });
  return places.map(({ field, part, value }) => {
    if (part === undefined) {
      const described = fields.find(({ name }) => name === field);
      return { label: described?.label ?? "", text: described ? textOf(named![field], described) : "" };
    }
    if (field !== answersField()) {
      // A reading comes without a described type, so its value decides: true or "true" is shown as
      // a boolean, everything else without a type.
      const datatype = /^(true|false)$/.test(String(value)) ? "boolean" : "";
      return { label: readingIn(part), text: String(cellText({ datatype, scale: 0 }, value) ?? "") };
    }
    const question = questions.find(({ QuestionID }) => isIn(part, QuestionID));
    const datatype = question?.Response_Type?.toLowerCase() ?? "";
    return { label: question?.Question ?? "", text: String(cellText({ datatype, scale: 0 }, value) ?? "") };
  });
}

function textOf(value: unknown, field: DescribedField): string {
  const labels = new Map(choicesOf({ fldDescribe: field }).map((choice) => [choice.value, choice.label]));
  const text = cellText({ datatype: field.type ?? "", scale: Number(field["scale"]) || 0 }, value);
  if (labels.size === 0) return String(text ?? "");
  // With choices A (Alpha) and B (Beta), the value "A;B;X" becomes "Alpha; Beta; X": a choice
  // without a label stays as it is stored.
  const chosen = String(value ?? "").split(";");
  return chosen.map((choice) => labels.get(choice) ?? choice).join("; ");
}

async function readQuestions(places: readonly Place[]): Promise<Question[]> {
  // Only whether this is empty matters, since it spares the query when no place is an answer.
  const asked = places.flatMap(({ field, part }) => (part !== undefined && field === answersField() ? part : []));
  if (asked.length === 0) return [];
  return execQuery<Question>({ query: sql`SELECT QuestionID, Question, Response_Type FROM SFQuestionBank` });
}

/** A question that is asked several times has several answers: "Q7", "Q7_2", "Q7_3". */
function isIn(answer: string, questionId: string): boolean {
  // For "Q7", the answer "Q7_2" leaves "2" and fits, while "Q70" and "Q7_a" don't.
  return (
    answer === questionId || (answer.startsWith(`${questionId}_`) && /^\d+$/.test(answer.slice(questionId.length + 1)))
  );
}

/** The place of a reading in its layout is its section's title and its name. */
function readingIn(place: string): string {
  // Plus signs at the end aren't JSON and would make the parsing throw. '["Engine","Hours"]+'
  // gives "Hours".
  return JSON.parse(place.replace(/\+*$/, ""))[1];
}
