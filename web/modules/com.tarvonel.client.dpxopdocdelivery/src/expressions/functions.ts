/**
 * The functions that expressions can call: `$F.IF(…)`, or `$IF(…)`. A function that throws leaves the place in the document
 * empty.
 */
import { isEmpty } from "#lib/utils";
import { Constants } from "../constants.ts";
import type { EvaluationParameters, JSExpressionEngine } from "../engine/js-expression-engine.ts";
import { DPXOPDOCUtils } from "../utils.ts";
import { writeChecklist } from "./checklist.ts";
import { writeSignature } from "./signature.ts";
import { fixed, isRecord, leadingNumber, leadingWhole, type Members, memberOf, numberOf, textOf } from "./values.ts";

export interface Evaluation {
  jsee: JSExpressionEngine;
  parameters?: EvaluationParameters;
  /** Takes a value from a record, so that it fits the place. */
  read(value: unknown): unknown;
}

export type TemplateFunction = (evaluation: Evaluation, ...values: unknown[]) => unknown;

/**
 * An image that an expression has named. It is fetched only if it is the result of the whole expression, since IF evaluates
 * both its branches.
 */
export class NamedImage {
  constructor(readonly fetch: () => unknown) {}
}

const IMAGES = "/servlet/servlet.FileDownload?file=";

const functions = new Map<string, TemplateFunction>(
  Object.entries({
    BOOL: (_, value) => Boolean(value),
    ISNULL: (_, value) => !value,
    ADD: (_, ...values) => values.reduce(add, 0),
    INT: (_, value) => leadingWhole(value) || 0,
    TOUPPER: (_, value) => toUpperCase(value),
    IMAGE: findImage,
    IF: (_, condition, then, otherwise) => (condition && condition !== "false" ? then : otherwise),
    SUMOF: ({ jsee }, records, field) => sumOf(jsee, records, textOf(field)),
    FORMAT: (_, format = "", ...values) => fillIn(format, values),
    TODAY: property(Constants.TODAY),
    TOMORROW: property(Constants.TOMORROW),
    YESTERDAY: property(Constants.YESTERDAY),
    NOW: property(Constants.NOW),
    USERNAME: property(Constants.USERNAME),
    LOGO: (evaluation) => findImage(evaluation, "LOGO"),
    ADDRESS: property(Constants.ADDRESS),
    LNUMBER: ({ jsee }, value, scale) => writeNumber(jsee, value, scale),
    ROUND: (_, value, places) => round(numberOf(value), 10 ** numberOf(places)),
    SIGNATURE: ({ jsee }, ...place) => writeSignature(jsee.owner, ...place),
    SNUMBER: ({ jsee, read }, record, field, scale) => read(numberIn(jsee, record, textOf(field), scale)),
    CHECKLIST: ({ jsee }, answers, checklist) => writeChecklist(jsee, answers, checklist),
  } satisfies Record<string, TemplateFunction>),
);

/** "F.IF" and "IF" are the same. */
export function functionNamed(name: string): TemplateFunction {
  if (name === "FLOAT") return (_, value) => leadingNumber(value) || 0;
  const found = functions.get(name.replace(/^F\./, ""));
  if (!found) throw new Error(`Templates have no function ${name}`);
  return found;
}

function property(name: string): TemplateFunction {
  return ({ jsee, read }) => read(jsee.getProperty(name)) || undefined;
}

/**
 * Adds numbers. As soon as one value is a text, the others are appended to it as texts. Without a number that is missing, there is
 * no sum: it would be too low.
 */
function add(sum: unknown, value: unknown): unknown {
  if (Number.isNaN(sum) || Number.isNaN(value)) return Number.NaN;
  const isText = [sum, value].some((each) => typeof each === "string" || (typeof each === "object" && each));
  return isText ? textOf(sum) + textOf(value) : numberOf(sum) + numberOf(value);
}

function toUpperCase(value: unknown): string {
  const text = isRecord(value) && value["value"] ? textOf(value["value"]) : value;
  if (typeof text !== "string") throw new TypeError("Only texts have capital letters");
  return text.replace(/(&#?\w+;)|[^&]+/g, (part, entity?: string) => entity ?? part.toUpperCase());
}

function findImage({ jsee, parameters }: Evaluation, name: unknown): unknown {
  const fetch = () => jsee.intercept("$IMAGE", name, parameters, () => IMAGES + textOf(name));
  return parameters?.node?.localName === "img" ? new NamedImage(fetch) : fetch();
}

/** Adds up a field of several records. Its description says whether it is a picklist, and how many decimals the sum gets. */
function sumOf(jsee: JSExpressionEngine, records: unknown, field: string): string | number {
  if (!Array.isArray(records)) {
    if (records) return 0;
    throw new TypeError(`There are no records with ${field}`);
  }
  const describe = records.length > 0 ? jsee.describeOf(memberOf(records[0], "aliasName"), field) : undefined;
  const isPicklist = /^(multi)?picklist$/.test(String(describe?.["dataType"]));
  const values = records.map((record) => memberOf(record, field));
  // fields that the technician may not see are empty, and no customer should sign a total of 0 for them
  if (!describe && values.length > 0 && values.every(isEmpty)) return Number.NaN;
  const total = values.reduce<number>(
    (sum, value) => sum + (leadingNumber(isPicklist ? memberOf(value, "value") : value) || 0),
    0,
  );
  return describe ? fixed(total, describe["scale"]) : total;
}

function fillIn(format: unknown, values: unknown[]): unknown {
  if (values.length === 0) return format;
  if (typeof format !== "string") throw new TypeError("Only texts have places to fill in");
  return fillSlots(format, values.map(textOf));
}

/** Replaces "{0}", "{1}" and so on with texts. Places without a text stay. */
export function fillSlots(format: string, texts: string[]): string {
  return format.replace(/\{(0|[1-9]\d*)\}/g, (slot, index: string) => texts[Number(index)] ?? slot);
}

function writeNumber(jsee: JSExpressionEngine, value: unknown, scale: unknown): unknown {
  const number = leadingNumber(value);
  const locale = textOf(jsee.getProperty(Constants.LOCALE));
  return Number.isNaN(number) ? value : DPXOPDOCUtils.localeFormat(locale, number, scale);
}

function round(value: number, multiplier: number): number {
  return Math.round(value * multiplier) / multiplier;
}

/** A number with the given decimals, or else with those of its field. */
function numberIn(jsee: JSExpressionEngine, record: unknown, field: string, scale: unknown): unknown {
  const value = memberOf(record, field);
  const number = leadingNumber(value);
  if (Number.isNaN(number)) return value;
  const decimals = leadingWhole(scale);
  if (!Number.isNaN(decimals)) return fixed(number, decimals);
  const describe: Members | undefined = jsee.describeOf(memberOf(record, "aliasName"), field);
  return describe ? fixed(number, describe["scale"]) : number;
}
