import { DatetimeUtil } from "#lib/datetimeutils";

const DAYS = ["Today", "Tomorrow", "Yesterday"];
const LONG_WORDS: Record<string, string> = {
  "KLOR.NOW": "Now",
  "KLOR.TODAY": "Today",
  "KLOR.TOMORROW": "Tomorrow",
  "KLOR.YESTERDAY": "Yesterday",
};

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

/** What a mapping with such a word puts into a field of this type; nothing for any other text. */
export function mappedMoment(text: string, type?: string | null): string | undefined {
  const word = LONG_WORDS[text] ?? text;
  if (!isDateWord(word)) return undefined;
  return type === "datetime" ? storedMomentOf(word) : momentOf(word);
}
