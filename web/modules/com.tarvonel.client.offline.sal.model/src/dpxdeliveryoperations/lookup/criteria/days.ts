import { DatetimeUtil } from "#lib/datetimeutils";
import { dayjs } from "#lib/datetimeutils/locales";
import { dayOf } from "../../../utils/data/mapping/date-words.ts";
import type { Operator } from "./criteria.ts";

interface Days {
  first: string;
  last: string;
  /** The day that both "<" and ">" compare with, such as the day thirty days ago for "LAST_N_DAYS:30". */
  farthest?: string;
}

type Unit = "day" | "week" | "month" | "quarter" | "year";

const SHORT_WORDS: Record<string, string> = {
  yesterday: "last_day",
  today: "this_day",
  tomorrow: "next_day",
  last_90_days: "last_n_days:90",
  next_90_days: "next_n_days:90",
};

/** The first and the last unit of each span, counted from the current day, week or year. */
const SPANS: Record<string, (count: number, unit: Unit) => [first: number, last: number]> = {
  last_unit: () => [-1, -1],
  this_unit: () => [0, 0],
  next_unit: () => [1, 1],
  "last_n_units:": (count, unit) => [-count, unit === "day" ? 0 : -1],
  "next_n_units:": (count) => [1, count],
  "n_units_ago:": (count) => [-count, -count],
};

/** Returns the days that a date or a word such as "THIS_MONTH" stands for. Returns nothing for any other text. */
export function daysMeantBy(text: string): Days | undefined {
  if (/^\d{4}-\d\d-\d\d$/.test(text)) return { first: text, last: text };
  const word = SHORT_WORDS[text.toLowerCase()] ?? text.toLowerCase();
  const [, before, unit, after, count] =
    /^(\w*_)(day|week|month|quarter|year)([a-z_]*(?::(?=\d))?)(\d*)$/.exec(word) ?? [];
  const span = SPANS[`${before}unit${after}`]?.(Number(count), unit as Unit);
  if (!span) return undefined;
  const first = startOf(unit as Unit, span[0]);
  const last = DatetimeUtil.manipulateDatetime(startOf(unit as Unit, span[1] + 1), "days", -1).slice(0, first.length);
  return { first, last, farthest: { last_n_: first, next_n_: last }[before!] };
}

/**
 * Compares times with a day by its midnights: "> 2026-01-15" is ">=" the midnight after it. A day lasts from the technician's
 * midnight to the next one; times are stored in GMT.
 */
export function limitsOf(operator: Operator, day: string): [sign: "<" | ">=", time: string][] {
  const midnight = (daysLater: number) => {
    const local = DatetimeUtil.manipulateDatetime(day, "days", daysLater);
    return DatetimeUtil.convertToTimezone(local, undefined, true);
  };
  switch (operator) {
    case "<":
    case ">=":
      return [[operator, midnight(0)]];
    case "<=":
      return [["<", midnight(1)]];
    case ">":
      return [[">=", midnight(1)]];
    default:
      return [
        [">=", midnight(0)],
        ["<", midnight(1)],
      ];
  }
}

/** The first day of the current week or year, or of one that is `later` units away, by the technician's clock. */
function startOf(unit: Unit, later: number): string {
  const today = dayjs.utc(dayOf("Today")).locale(DatetimeUtil.getLocale()); // the locale decides when weeks begin
  const start =
    unit === "quarter"
      ? today.startOf("month").add(later * 3 - (today.month() % 3), "month")
      : today.startOf(unit).add(later, unit);
  return start.locale("en").format("YYYY-MM-DD");
}
