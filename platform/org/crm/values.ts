import type { Field } from "#org/crm/objects";
import { readMoment } from "#org/crm/times";
import { Refusal } from "#org/refusal";

export type Value = string | number | boolean | null;

/** The empty value of a field. */
export function emptyValue({ type }: Field): Value {
  return type === "boolean" ? false : null;
}

/** Turns a value from outside, often a text, into the form in which records hold it. */
export function readValue(field: Field, given: unknown): Value {
  if (given === "" || given === null || given === undefined) return emptyValue(field);
  const value = convert(field.type, given);
  if (value === undefined) throw new Refusal(400, `${field.label}: "${given}" is no ${field.type}`);
  if (field.length && String(value).length > field.length) {
    throw new Refusal(400, `${field.label}: at most ${field.length} characters`);
  }
  return value;
}

function convert(type: string, given: unknown): Value | undefined {
  const text = String(given);
  const form = FORMS[type];
  if (form && !form.test(text)) return undefined;
  switch (type) {
    case "boolean":
      return text.toLowerCase() === "true";
    case "double":
    case "currency":
    case "percent":
    case "int":
      return Number(text);
    case "datetime":
      return readMoment(text);
    default:
      return text;
  }
}

const NUMBER = /^-?\d+(\.\d+)?(e[+-]?\d+)?$/i;

/** How values have to be written. Other texts are refused, even if their meaning could be guessed. */
const FORMS: Record<string, RegExp> = {
  boolean: /^(true|false)$/i,
  double: NUMBER,
  currency: NUMBER,
  percent: NUMBER,
  int: /^-?\d+$/,
  datetime: /^\d{4}-\d\d-\d\d[T ]\d\d:\d\d:\d\d/,
  date: /^\d{4}-\d\d-\d\d$/,
  time: /^\d\d:\d\d:\d\d\.\d{3}Z$/,
};
