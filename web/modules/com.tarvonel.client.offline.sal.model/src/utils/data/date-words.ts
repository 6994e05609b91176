import { DatetimeUtil } from "#lib/datetimeutils";

const DAYS = ["Today", "Tomorrow", "Yesterday"];

export function isDateWord(text: unknown): text is string {
  return text === "Now" || DAYS.includes(text as string);
}

/** The moment or the start of the day that a word means, by the technician's clock; "Now" is in GMT. */
export function momentOf(word: string): string {
  return DatetimeUtil.macroDrivenDatetime(word, "YYYY-MM-DD", "HH:mm:ss");
}

/** The same in GMT, as date-times are stored. */
export function storedMomentOf(word: string): string {
  return word === "Now" ? momentOf(word) : DatetimeUtil.convertToTimezone(momentOf(word), undefined, true);
}

export function dayOf(word: string): string {
  return DatetimeUtil.macroDrivenDatetime(word, "YYYY-MM-DD", "HH:mm:ss", "date");
}
