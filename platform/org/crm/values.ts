import type { Field } from "#org/crm/objects";
import { readMoment } from "#org/crm/times";
import { Refusal } from "#org/refusal";

export type Value = string | number | boolean | null;

/** Nothing, for a field of this type. */
export function emptyValue({ type }: Field): Value {
  return type === "boolean" ? false : null;
}

/** Brings a value that comes from outside, often as text, into the form in which records hold it. */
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
  switch (type) {
    case "boolean":
      return String(given).toLowerCase() === "true";
    case "double":
    case "currency":
    case "percent":
    case "int":
      return Number.isFinite(Number(given)) ? Number(given) : undefined;
    case "datetime":
      return readMoment(String(given));
    case "date":
      return /^\d{4}-\d\d-\d\d/.exec(String(given))?.[0];
    case "time":
      return /^\d\d:\d\d:\d\d\.\d{3}Z$/.exec(String(given))?.[0];
    default:
      return String(given);
  }
}
