import { parseOffset } from "#lib/datetimeutils/time-zone";

/** How records keep dates and times: as UTC, so that the texts compare like the times. */
export const SAVED_DATE = "YYYY-MM-DD";
export const SAVED_DATETIME = "YYYY-MM-DD HH:mm:ss";

/** A time as a text states it: what the clock shows, and how far that clock is from UTC if the text says so. */
export interface StatedTime {
  clock: number;
  offset?: number;
}

const STATED =
  /^\s*(\d{4})-(\d{1,2})-(\d{1,2})(?:[T ]+(\d{1,2}):(\d{2})(?::(\d{2})(?:\.(\d+))?)?\s*(Z|[-+]\d{2}:?\d{2})?)?\s*$/i;

/** Reads a date or date-time in storage form or by ISO 8601. */
export function readStatedTime(text: string): StatedTime | undefined {
  const [, year, month, day, hour = 0, minute = 0, second = 0, fraction = 0, zone] = STATED.exec(text) ?? [];
  if (!year) return undefined;
  const clock = Date.UTC(
    +year,
    +month! - 1,
    +day!,
    +hour,
    +minute,
    +second,
    Math.trunc(Number(`0.${fraction}`) * 1000),
  );
  const isReal = new Date(clock).getUTCDate() === +day!; // "2026-02-30" is no date
  if (!isReal && +hour < 24) return undefined;
  return zone ? { clock, offset: parseOffset(zone === "Z" || zone === "z" ? "+00:00" : zone) * 60_000 } : { clock };
}

/** Replaces the words of a format by those of a table and leaves everything between them in place. */
export function convertFormat(format: string, tokens: Record<string, string>): string {
  return format.replace(/\w+/g, (word) => (typeof tokens[word] === "string" ? tokens[word] : word));
}

/** The letters of device patterns that read otherwise in our formats. */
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
  L: "M",
  LL: "MM",
  LLL: "MMM",
  LLLL: "MMMM",
  a: "A",
  K: "h",
  k: "H",
  kk: "HH",
};

/** Turns a pattern of the device, as its globalization gives it, into a format of ours. Quoted text stays as it is. */
export function convertDevicePattern(pattern: string): string {
  return pattern
    .split(/('(?:[^']|'')*')/)
    .map((part) => {
      if (!part.startsWith("'")) return convertFormat(part, DEVICE_PATTERN);
      return part === "''" ? "'" : `[${part.slice(1, -1).replaceAll("''", "'")}]`;
    })
    .join("");
}
