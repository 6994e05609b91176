/** How calendars name the period that they show, and its neighbours. */
import { DatetimeUtil } from "#lib/datetimeutils";
import { addDays, addMonths } from "#toolkit/calendar/days";

export interface PeriodTexts {
  title: string;
  previous: string;
  next: string;
}

/** "Friday, Dec 19": where there is no room for the neighbours and the year. */
export function dayTitle(day: Date): string {
  const parts = { weekday: "long", month: "short", day: "numeric", calendar: "gregory" } as const;
  return day.toLocaleDateString(DatetimeUtil.getLocale(), parts);
}

export function dayTexts(day: Date): PeriodTexts {
  const neighbour = (days: number) => write(addDays(day, days), inEnglish("MMM D", "D MMM"));
  return { title: write(day, inEnglish("ddd MMM D, YYYY", "LL")), previous: neighbour(-1), next: neighbour(1) };
}

export function monthTexts(day: Date): PeriodTexts {
  const neighbour = (months: number) => write(addMonths(day, months), "MMM YYYY");
  return { title: write(day, "MMMM YYYY"), previous: neighbour(-1), next: neighbour(1) };
}

export function weekTexts(first: Date, last: Date): PeriodTexts {
  const neighbour = (days: number) => shortSpan(addDays(first, days), addDays(last, days));
  return { title: longSpan(first, last), previous: neighbour(-7), next: neighbour(7) };
}

/** "Jun 14 - 20, 2026", with a month or a year of its own for the first day where they differ. */
function longSpan(first: Date, last: Date): string {
  const day = inEnglish("MMM DD", "DD MMM");
  if (first.getFullYear() !== last.getFullYear())
    return `${write(first, `${day}, YYYY`)} - ${write(last, `${day}, YYYY`)}`;
  if (first.getMonth() !== last.getMonth()) return `${write(first, day)} - ${write(last, `${day}, YYYY`)}`;
  return `${write(first, inEnglish("MMM DD", "DD"))} - ${write(last, inEnglish("DD, YYYY", "DD MMM, YYYY"))}`;
}

function shortSpan(first: Date, last: Date): string {
  const day = inEnglish("MMM DD", "DD MMM");
  if (first.getMonth() !== last.getMonth()) return `${write(first, day)}-${write(last, day)}`;
  return `${write(first, inEnglish("MMM DD", "DD"))}-${write(last, inEnglish("DD", "DD MMM"))}`;
}

function inEnglish(english: string, other: string): string {
  return DatetimeUtil.getLocale() === "en" ? english : other;
}

function write(date: Date, format: string): string {
  return DatetimeUtil.getFormattedDatetime(date, format);
}
