import { DatetimeUtil } from "#lib/datetimeutils";
import { NUMBER_TYPES } from "#lib/utils";
import { copiedTo } from "../../../utils/data/mapping/date-words.ts";
import type { Column } from "./columns.ts";
import type { Comparison, Literal } from "./criteria.ts";

/** Returns the value of a placeholder such as "KLOR.USERTRUNK". */
export type Placeholders = (name: string) => unknown;

/** How a picklist reports its empty choice. */
const NO_CHOICE = "noValue";

/**
 * Returns the value of a comparison with its placeholders filled in. Whatever text they contain, the result is a single
 * value. Times come in the form in which they are stored.
 */
export function valueFor({ operator, value }: Comparison, { type }: Column, placeholders: Placeholders): Literal {
  const textFor = (name: string) => {
    const text = textOfValue(placeholders(name));
    return operator === "LIKE" ? text.replace(/[\\%_]/g, "\\$&") : text;
  };
  switch (value.kind) {
    case "placeholder":
      return operator === "LIKE" ? { kind: "text", text: textFor(value.name) } : typed(textFor(value.name), type ?? "");
    case "mixed": {
      const parts = value.parts.map((part) => (typeof part === "string" ? part : textFor(part.name)));
      return { kind: "text", text: parts.join("") };
    }
    case "moment":
      return { kind: "moment", text: storedMoment(value.text) };
    default:
      return value;
  }
}

/** The text of a record's value, which is empty if the record has none. */
export function textOfValue(value: unknown): string {
  return value === null || value === undefined || value === NO_CHOICE ? "" : String(value);
}

/** The server compares a field only with values of its own type. */
function typed(text: string, type: string): Literal {
  if (type === "boolean") return { kind: "boolean", text: String(text === "true") };
  if (NUMBER_TYPES.includes(type) && /^-?\d+(\.\d+)?$/.test(text)) return { kind: "number", text };
  const [day] = /^\d{4}-\d\d-\d\d/.exec(text) ?? [];
  if (day && type === "date") return { kind: "day", text: copiedTo(type, text) };
  if (day && type === "datetime") return day === text ? { kind: "day", text } : { kind: "moment", text };
  return { kind: "text", text };
}

function storedMoment(text: string): string {
  return text.toLowerCase() === "now"
    ? DatetimeUtil.getTimestampWithSaveFormat()
    : DatetimeUtil.convertDatetimeForSave(text);
}
