import type { Field } from "#org/crm/objects";
import { clock, momentAt, readMoment } from "#org/crm/times";
import type { Value } from "#org/crm/values";
import { localTime, momentIn } from "#org/crm/zones";
import { Refusal } from "#org/refusal";

/** The value that a query compares a field with, or a span of time: from its first moment up to the start of the next span. */
export type Literal = { value: Value } | { from: string; until: string };

/** A moment in its standard form. Records in answers have "+0000" at the end, which queries may not use. */
const MOMENT = /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(\.\d+)?(Z|[+-]\d\d:\d\d)$/i;
const DAY = 86_400_000;
const DAYS: Record<string, number> = { YESTERDAY: -1, TODAY: 0, TOMORROW: 1 };

/** Reads a value of a query. A value that the field can't hold is refused, since it would never be found. */
export function readLiteral(field: Field, text: string, type: string, zone: string): Literal {
  switch (type) {
    case "NULL":
      return { value: null };
    case "STRING":
      if (isText(field)) return { value: idChecked(field, unquoted(text)) || null };
      break;
    case "BOOLEAN":
      if (field.type === "boolean") return { value: text.toUpperCase() === "TRUE" };
      break;
    case "INTEGER":
    case "DECIMAL":
      if (isNumeric(field)) return { value: Number(text) };
      break;
    case "DATETIME":
      if (field.type === "datetime" && MOMENT.test(text)) return { value: readMoment(text) ?? null };
      break;
    case "DATE":
      if (field.type === "date") return { value: text };
      break;
    case "DATE_LITERAL": {
      const days = DAYS[text.toUpperCase()];
      if (days === undefined) throw refused(`The word ${text} is unknown`);
      return readDay(field, daysAfter(localTime(zone, clock()).slice(0, 10), days), zone);
    }
  }
  throw refused(`${field.name} is a ${field.type} and can't be compared with ${text}`);
}

function readDay(field: Field, day: string, zone: string): Literal {
  if (field.type === "date") return { value: day };
  if (field.type !== "datetime") throw refused(`${field.name} is a ${field.type} and can't be compared with a day`);
  const startOf = (each: string) => momentAt(momentIn(zone, `${each}T00:00:00`));
  return { from: startOf(day), until: startOf(daysAfter(day, 1)) };
}

/** Counts by the calendar, since a day on which the clocks change doesn't have 24 hours. */
function daysAfter(day: string, days: number): string {
  return new Date(Date.parse(day) + days * DAY).toISOString().slice(0, 10);
}

function isText({ type }: Field): boolean {
  return !["boolean", "date", "datetime"].includes(type) && !isNumeric({ type } as Field);
}

function isNumeric({ type }: Field): boolean {
  return ["double", "currency", "percent", "int"].includes(type);
}

function idChecked({ name, type }: Field, text: string): string {
  const isId = type === "id" || type === "reference";
  if (isId && text !== "" && !/^[A-Za-z0-9]{15}([A-Za-z0-9]{3})?$/.test(text)) {
    throw refused(`${name}: "${text}" is no id`);
  }
  return text;
}

function unquoted(text: string): string {
  return text.slice(1, -1).replace(/\\(u([0-9a-f]{4})|.)/gi, (_, character: string, code?: string) => {
    if (code) return String.fromCharCode(Number.parseInt(code, 16));
    if (character === "%" || character === "_") return `\\${character}`; // keep the backslash, which LIKE needs
    return { n: "\n", r: "\r", t: "\t", b: "\b", f: "\f" }[character] ?? character;
  });
}

function refused(message: string): Refusal {
  return new Refusal(400, message);
}
