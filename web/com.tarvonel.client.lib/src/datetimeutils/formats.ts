import { parseOffset } from "#lib/datetimeutils/time-zone";

/** The formats in which records store dates and times, in UTC, so that the texts sort by time. */
export const SAVED_DATE = "YYYY-MM-DD";
export const SAVED_DATETIME = "YYYY-MM-DD HH:mm:ss";

/** A time as a text states it: what the clock shows, and how far that clock is from UTC, if the text says so. */
export interface StatedTime {
  clock: number;
  offset?: number;
}

const STATED =
  /^\s*(\d{4})-(\d{1,2})-(\d{1,2})(?:[T ]+(\d{1,2}):(\d{2})(?::(\d{2})(?:[.,](\d+))?)?\s*(Z|[-+]\d{2}(?::?\d{2})?)?)?\s*$/i;

/** Reads a date or date-time in storage form or ISO 8601. */
export function readStatedTime(text: string): StatedTime | undefined {
  const parts = STATED.exec(text);
  if (!parts) return undefined;
  const numbers = parts.slice(1, 7).map((part) => Number(part ?? 0));
  const [year = 0, month = 0, day = 0, hour = 0, minute = 0, second = 0] = numbers;
  const date = Date.UTC(year, month - 1, day);
  const isReal = new Date(date).getUTCMonth() === month - 1 && hour <= 24 && minute < 60 && second < 60;
  if (!isReal) return undefined; // such as "2026-02-30"

  const milliseconds = Number((parts[7] ?? "").slice(0, 3).padEnd(3, "0"));
  const clock = date + ((hour * 60 + minute) * 60 + second) * 1000 + milliseconds;
  return parts[8] ? { clock, offset: parseOffset(parts[8]) * 60_000 } : { clock };
}

/** Replaces the words of a format that are in the table, and leaves everything else unchanged. */
export function convertFormat(format: string, tokens: Record<string, string>): string {
  return format.replace(/\w+/g, (word) => (typeof tokens[word] === "string" ? tokens[word] : word));
}

/** The letters of device patterns that our formats write differently. */
const DEVICE_PATTERN: Record<string, string> = {
  y: "YYYY",
  yy: "YY",
  yyyy: "YYYY",
  d: "D",
  dd: "DD",
  E: "ddd",
  EE: "ddd",
  EEE: "ddd",
  EEEE: "dddd",
  ccc: "ddd",
  cccc: "dddd",
  L: "M",
  LL: "MM",
  LLL: "MMM",
  LLLL: "MMMM",
  a: "A",
  b: "A",
  B: "A",
  K: "h",
  k: "H",
  kk: "HH",
};

/** Invisible marks of the reading direction. Arabic dates contain them, but they would break up a date among other words. */
export const READING_MARKS = /[\u200e\u200f\u061c]/g;

/**
 * Turns a pattern from the device's globalization into a format of ours. Quoted text stays as it is. The era "G", which Thai
 * dates have, is removed, since our years are always those of the common era.
 */
export function convertDevicePattern(pattern: string): string {
  return pattern
    .replace(READING_MARKS, "")
    .replace(/'((?:[^']|'')*)'|G+ ?|([A-Za-z])\2*/g, (found, quoted?: string) => {
      if (quoted === undefined) return found.startsWith("G") ? "" : (DEVICE_PATTERN[found] ?? found);
      return quoted ? `[${quoted.replaceAll("''", "'")}]` : "'";
    });
}

/** Whether a format uses the 12-hour clock. Text in brackets, such as the "h" in French times, is ignored. */
export function isTwelveHourFormat(format: string): boolean {
  return /h/.test(format.replace(/\[[^\]]*\]/g, ""));
}
