import { DatetimeUtil } from "#lib/datetimeutils";
import { isEmpty } from "#lib/utils";
import { isTicked } from "./typed-values.ts";

const DAYS = ["Today", "Tomorrow", "Yesterday"];

export function isDateWord(text: unknown): text is string {
  return text === "Now" || DAYS.includes(text as string);
}

/** The moment or the start of the day that a word means, by the technician's clock; "Now" is in GMT. */
function momentOf(word: string): string {
  return DatetimeUtil.macroDrivenDatetime(word, "YYYY-MM-DD", "HH:mm:ss");
}

/** The same moment in GMT, as date-times are stored. */
function storedMomentOf(word: string): string {
  return word === "Now" ? momentOf(word) : DatetimeUtil.convertToTimezone(momentOf(word), undefined, true);
}

/** The moment in GMT at which a day begins for the technician. */
export function storedStartOf(day: string): string {
  return DatetimeUtil.convertToTimezone(`${day} 00:00:00`, undefined, true);
}

export function dayOf(word: string): string {
  const day = word === "Now" ? "Today" : word;
  return DatetimeUtil.macroDrivenDatetime(day, "YYYY-MM-DD", "HH:mm:ss", "date");
}

/** What a word means to a field of this type. A picklist may have the word itself as a choice. */
export function meaningFor(type: string | null | undefined, word: string): string {
  if (type === "picklist" || type === "multipicklist") return word;
  if (type === "date") return dayOf(word);
  if (type === "time") return copiedTo(type, storedMomentOf(word));
  return type === "datetime" ? storedMomentOf(word) : momentOf(word);
}

/**
 * The form that a value takes in a field of this type. A moment becomes the technician's day or the time on their
 * clock, a day becomes the moment at which it begins for them, and a check box is ticked or not.
 */
export function copiedTo<T>(type: string | null | undefined, value: T): T | string {
  if (type === "boolean" && !isEmpty(value)) return String(isTicked(value));
  if (typeof value !== "string") return value;
  if (type === "datetime" && /^\d{4}-\d\d-\d\d$/.test(value)) return storedStartOf(value);
  if ((type !== "date" && type !== "time") || !/^\d{4}-\d\d-\d\d[T ]\d/.test(value)) return value;
  const moment = DatetimeUtil.convertToTimezone(value);
  return type === "date" ? moment.slice(0, "YYYY-MM-DD".length) : moment.slice(-"HH:mm:ss".length, -":ss".length);
}
