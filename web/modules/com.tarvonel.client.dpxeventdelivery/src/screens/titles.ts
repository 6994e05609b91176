/** The names of the period that a calendar shows, and of the previous and next one. */
import { DatetimeUtil } from "#lib/datetimeutils";
import { addDays, addMonths } from "#toolkit/calendar/days";

export interface PeriodTexts {
  title: string;
  previous: string;
  next: string;
}

/** By language and parts: a calendar names the day of each appointment, and new formats take their time. */
const formats = new Map<string, Intl.DateTimeFormat>();

const DAY = { month: "short", day: "numeric" } as const;

/** "Friday, Dec 19": for screens without room for the year and the other periods. */
export function dayTitle(day: Date): string {
  return inOwnWay({ weekday: "long", ...DAY }).format(day);
}

/** "Fri Dec 19" */
export function shortDay(day: Date): string {
  return isAmerican() ? write(day, "ddd MMM D") : inOwnWay({ ...DAY, weekday: "short" }).format(day);
}

export function dayTexts(day: Date): PeriodTexts {
  const title = isAmerican()
    ? write(day, "ddd MMM D, YYYY")
    : inOwnWay({ ...DAY, month: "long", year: "numeric" }).format(day);
  const neighbour = (days: number) => inOwnWay(DAY).format(addDays(day, days));
  return { title, previous: neighbour(-1), next: neighbour(1) };
}

export function monthTexts(day: Date): PeriodTexts {
  const name = (month: "long" | "short", months: number) =>
    inOwnWay({ month, year: "numeric" }).format(addMonths(day, months));
  return { title: name("long", 0), previous: name("short", -1), next: name("short", 1) };
}

export function weekTexts(first: Date, last: Date): PeriodTexts {
  const neighbour = (days: number) => shortSpan(addDays(first, days), addDays(last, days));
  return { title: longSpan(first, last), previous: neighbour(-7), next: neighbour(7) };
}

/** "Jun 14 - 20, 2026". If the month or the year changes in between, the first day has its own. */
function longSpan(first: Date, last: Date): string {
  if (!isAmerican()) return inOwnWay({ ...DAY, year: "numeric" }).formatRange(first, last);
  const isWithinYear = first.getFullYear() === last.getFullYear();
  const isWithinMonth = isWithinYear && first.getMonth() === last.getMonth();
  return `${write(first, isWithinYear ? "MMM DD" : "MMM DD, YYYY")} - ${write(last, isWithinMonth ? "DD, YYYY" : "MMM DD, YYYY")}`;
}

function shortSpan(first: Date, last: Date): string {
  if (!isAmerican()) return inOwnWay(DAY).formatRange(first, last);
  return `${write(first, "MMM DD")}-${write(last, first.getMonth() === last.getMonth() ? "DD" : "MMM DD")}`;
}

function isAmerican(): boolean {
  return DatetimeUtil.getLocale() === "en";
}

/**
 * The order and the punctuation are those of the language; calendar and digits are the same as everywhere else on the screen.
 */
function inOwnWay(parts: Intl.DateTimeFormatOptions): Intl.DateTimeFormat {
  const locale = DatetimeUtil.getLocale();
  const key = JSON.stringify([locale, parts]);
  const format =
    formats.get(key) ?? new Intl.DateTimeFormat(locale, { ...parts, calendar: "gregory", numberingSystem: "latn" });
  formats.set(key, format);
  return format;
}

function write(date: Date, format: string): string {
  return DatetimeUtil.getFormattedDatetime(date, format);
}
