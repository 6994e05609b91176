/*
 * Turns a checklist and its answers, both stored as JSON, into one HTML table. Under the title, a
 * section takes two rows: a bar with its name, and a nested table of questions and answers.
 * Questions are unpacked from their fields, matched to answers by `questionID`, and written
 * according to their response type. The engine that owns the expressions supplies the translated
 * words and the date formats, and the expression engine supplies the locale.
 */
import { DatetimeUtil } from "#lib/datetimeutils";
import { KLOR, packageField } from "#lib/utils";
import { Constants } from "../constants.ts";
import type { DeliveryEngineImpl } from "../engine/delivery-engine.ts";
import type { JSExpressionEngine } from "../engine/js-expression-engine.ts";
import { asMarkup } from "../engine/record-text.ts";
import { DPXOPDOCUtils } from "../utils.ts";
import { isRecord, textOf } from "./values.ts";

/** The parts of a stored checklist that are printed. */
interface Checklist {
  processTitle?: string;
  page: {
    processTitle?: string;
    header: { sections: { sectionDetail: object; fields?: { fieldDetail: object }[] | null }[] };
  };
}

interface Question {
  questionID: string;
  question: string;
  responseType?: string | null;
}

/**
 * Used for the outer table and the nested ones. With the fixed layout, the first row decides the
 * widths of the columns, so a long answer can't widen its own.
 */
const TABLE = '<table width="100%" border="1" cellpadding="0" cellspacing="0" style="table-layout:fixed">';
/** Kinds of questions that may have several answers, which are stored as "Filter;Oil". */
const SEVERAL = ["multi-select picklist", "checkbox"];
const WRAP = "word-wrap:break-word";

/** A table of the questions and their answers, section by section. */
export function writeChecklist(jsee: JSExpressionEngine, answersText: unknown, checklistText: unknown): string {
  const engine = jsee.owner;
  const answers = KLOR.toObject<Record<string, unknown>>(answersText);
  const { page, processTitle } = KLOR.toObject<Checklist>(checklistText);
  // The page's own title wins, and `||` also passes over an empty one.
  const title = `${word(engine, "DPX004_TAG009", "Checklist result for")} ${page.processTitle || processTitle || ""}`;
  const sections = page.header.sections.map(({ sectionDetail, fields }) => {
    const name = `${word(engine, "DPX004_TAG010", "Section")}-${packageField(sectionDetail, "Title__c") ?? ""}`;
    // Fields may be null, and a field without a question is dropped here. A section that ends up
    // with no questions still prints its name and headings.
    const questions = (fields ?? []).flatMap(({ fieldDetail }) => questionIn(fieldDetail) ?? []);
    return `<tr><td align="left" bgcolor="#6E6E6E" style="${WRAP}"><b style="color:#FFFFFF">${asMarkup(name)}</b></td></tr>
<tr><td style="${WRAP}">${TABLE}${headings(engine)}${questions.map((question) => row(jsee, question, answers)).join("")}</table></td></tr>`;
  });
  return `${TABLE}<tr><th align="left" bgcolor="#BDBDBD"><b>${asMarkup(title)}</b></th></tr>${sections.join("")}</table>`;
}

/** Undefined for a field without a question. */
function questionIn(fieldDetail: object): Question | undefined {
  const info = packageField(fieldDetail, "QuestionInfoJSON__c");
  return info ? KLOR.toObject<{ question: Question }>(info).question : undefined;
}

function headings(engine: DeliveryEngineImpl): string {
  // Only the answer's heading has a width, 45%, which leaves the other 55% to the question.
  const heading = (text: string, width = "") => `<th align="left" bgcolor="#D8D8D8"${width}><b>${text}</b></th>`;
  const [question, answer] = [word(engine, "DPX004_TAG011", "Question"), word(engine, "DPX004_TAG012", "Answer")];
  return `<tr>${heading(question)}${heading(answer, ' width="45%"')}</tr>`;
}

function row(jsee: JSExpressionEngine, question: Question, answers: Record<string, unknown>): string {
  const answer = answers[question.questionID] ?? ""; // a zero is an answer, too
  // A missing or null answer has become "" by now and skips `readable`, so no empty text is
  // formatted as a date or number.
  const cells = [question.question, answer === "" ? "" : readable(jsee, answer, question.responseType)];
  return `<tr>${cells.map((text) => `<td align="left" width="50%" style="${WRAP}">${asMarkup(text)}</td>`).join("")}</tr>`;
}

function readable(jsee: JSExpressionEngine, answer: unknown, responseType?: string | null): string {
  const { date, time } = jsee.owner.getDisplayFormats();
  // The order of the cases matters: dates and numbers are settled first, and lists are joined
  // before texts are searched for semicolons. "Filter;Oil" becomes "Filter, Oil" for a checkbox,
  // but a plain text "a;b" stays as it is. An answer that is an object must have a `fieldvalue`,
  // whose `value` is printed.
  const kind = responseType?.toLowerCase() ?? "";
  if (kind === "datetime") return DatetimeUtil.getFormattedDatetime(onUsersClock(textOf(answer)), `${date} ${time}`);
  if (kind === "date") return DatetimeUtil.getFormattedDatetime(onUsersClock(textOf(answer)), date);
  if (kind === "number") return withDecimalSign(jsee, textOf(answer));
  if (Array.isArray(answer)) return answer.map(textOf).join(", ");
  if (SEVERAL.includes(kind)) return textOf(answer).replaceAll(";", ", ");
  return textOf(isRecord(answer) ? (answer["fieldvalue"] as { value?: unknown }).value : answer);
}

/** Writes the technician's decimal sign but no thousands separators: the number may be a year or a serial number. */
function withDecimalSign(jsee: JSExpressionEngine, digits: string): string {
  const separators = DPXOPDOCUtils.localeInfo.get(textOf(jsee.getProperty(Constants.LOCALE)));
  // With a German locale "1234.5" becomes "1234,5". The point stays if the locale isn't known.
  return digits.replace(".", separators?.decimal ?? ".");
}

/** A day without a time is the same day everywhere. */
function onUsersClock(answer: string): string {
  // The colon tells a time from a bare day: "2026-06-16 01:30:00" is converted, "2026-06-16" is
  // not. Conversion could move a bare day to the one before.
  return answer.includes(":") ? DatetimeUtil.convertToTimezone(answer) : answer;
}

function word(engine: DeliveryEngineImpl, tag: string, otherwise: string): string {
  // An empty translation also gives way to the English word.
  return engine.__getTagValue(tag) || otherwise;
}
