import { dayjs } from "#lib/datetimeutils/locales";

const LITERAL_OR_HALF_DAY = /(\[[^\]]*\])|a/gi;

/** Reads a time in the first of the formats that fits; NaN if none does. */
export function readDisplayedTime(text: string, formats: string[], locale: string): number {
  for (const format of formats) {
    const clock = showsHalfDays(format) ? readHalfDay(text, format, locale) : read(text, format, locale).valueOf();
    if (!Number.isNaN(clock)) return clock;
  }
  return Number.NaN;
}

/**
 * Reads a time that somebody has typed in about the displayed format: with two or four digits for the year, and any separators.
 */
export function readTypedTime(text: string, formats: string[], locale: string, knownYear?: number): number {
  const either = formats.flatMap((format) => [format, withYears(format, "YYYY"), withYears(format, "YY")]);
  const clock = readDisplayedTime(text, either, locale);
  const time = Number.isNaN(clock) ? readDisplayedTime(withoutSigns(text), either.map(withoutSigns), locale) : clock;
  return inItsCentury(time, text, knownYear);
}

/**
 * Chooses the century of a year with two digits. Birthdays and old machines are up to a hundred years back, but hardly anybody
 * plans for more than ten years ahead.
 */
function inItsCentury(clock: number, text: string, knownYear?: number): number {
  const time = new Date(clock);
  const year = time.getUTCFullYear();
  if (Number.isNaN(clock) || text.includes(String(year))) return clock;
  const isKnown = knownYear !== undefined && (knownYear - year) % 100 === 0;
  return time.setUTCFullYear(isKnown ? knownYear : isFar(year) ? year - 100 : year);
}

function isFar(year: number): boolean {
  return year > new Date().getFullYear() + 10;
}

/** Shows all digits of a year whose century isn't plain: "5/6/45" may be a birthday, or the end of a contract. */
export function withPlainYear(format: string, year: number): string {
  return year < 2000 || isFar(year) ? withYears(format, "YYYY") : format;
}

function withYears(format: string, years: string): string {
  return format.replace(/(\[[^\]]*\])|Y+/g, (_, literal?: string) => literal ?? years);
}

function withoutSigns(text: string): string {
  return text.replace(/(\[[^\]]*\])|[^\p{L}\p{M}\p{N}]+/gu, (_, literal?: string) => literal ?? " ");
}

/** Whether the format contains the words for morning and afternoon. */
function showsHalfDays(format: string): boolean {
  return withoutHalfDay(format) !== tidy(format);
}

/**
 * Reads the words for morning and afternoon itself, since the library mistakes noon for midnight if the words aren't its own.
 */
function readHalfDay(text: string, format: string, locale: string): number {
  const wordAt = (hour: number) => dayjs.utc().locale(locale).hour(hour).format("A");
  const words = new Set(Array.from({ length: 24 }, (_, hour) => wordAt(hour)));
  for (const word of words) {
    const rest = withoutLast(word, text);
    const time = read(rest, withoutHalfDay(format), locale);
    if (!time.isValid()) continue;
    if (rest === text) return time.valueOf(); // without a word, 12:30 is half an hour after noon
    const morning = time.hour() % 12;
    return time.hour(wordAt(morning) === word ? morning : morning + 12).valueOf();
  }
  return Number.NaN;
}

/** Ignores leading zeros, which people leave out, or add where the format has none. */
function read(text: string, format: string, locale: string): dayjs.Dayjs {
  const digits = tidy(format).replace(/(\[[^\]]*\])|(?<![MD])(M|D)\2(?!\2)/g, (_, literal?: string, token?: string) => {
    return literal ?? token!;
  });
  const time = (dayjs.utc as typeof dayjs)(tidy(text), digits, locale);
  const isWhole = withoutZeros(time.format(tidy(format))) === withoutZeros(tidy(text));
  return isWhole ? time : dayjs.utc(Number.NaN);
}

function withoutZeros(text: string): string {
  return text.replace(/(?<!\d)0+(?=\d)/g, "");
}

function withoutHalfDay(format: string): string {
  return tidy(format.replace(LITERAL_OR_HALF_DAY, (_, literal?: string) => literal ?? " "));
}

function withoutLast(word: string, text: string): string {
  const start = text.toLowerCase().lastIndexOf(word.toLowerCase());
  return start < 0 ? text : `${text.slice(0, start)} ${text.slice(start + word.length)}`;
}

function tidy(text: string): string {
  return text.replace(/\s+/g, " ").trim();
}
