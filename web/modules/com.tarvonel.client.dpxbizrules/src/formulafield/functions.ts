/*
 * Supplies the functions that formulas call, as a map from the name written in the formula to its
 * implementation. Operands arrive already worked out but unchecked: arithmetic and totals over
 * lines read them through `numberIn`, comparisons first decide whether both sides are numbers, and
 * date functions turn them into text in the save format. An empty date gives an empty text and an
 * unreadable number 0, so formulas also work on half-filled records.
 */
import { DatetimeUtil, type DateValue } from "#lib/datetimeutils";
import { isEmpty, withoutRoundingErrors } from "#lib/utils";

type FormulaFunction = (...values: unknown[]) => unknown;
type Test = <T extends string | number>(a: T, b: T) => boolean;

const DATE = DatetimeUtil.getSaveFormat("date");
const DATETIME = DatetimeUtil.getSaveFormat("datetime");
const UNITS = new Map<unknown, "days" | "weeks" | "months" | "years">([
  ["INDAYS", "days"],
  ["INWEEKS", "weeks"],
  ["INMONTHS", "months"],
  ["INYEARS", "years"],
]);

const TABLE: Record<string, FormulaFunction> = {
  ADD: (a, b) => numberIn(a) + numberIn(b),
  SUBTRACT: (a, b) => numberIn(a) - numberIn(b),
  MULTIPLY: (a, b) => numberIn(a) * numberIn(b),
  // By 0 this gives Infinity or NaN, which the engine returns as an empty text. Inside another
  // function `numberIn` makes it 0, so `$ADD($DIVIDE(1,0),1)` is 1.
  DIVIDE: (a, b) => numberIn(a) / numberIn(b),

  EQUAL: isEqual,
  NOTEQUAL: (a, b) => !isEqual(a, b),
  LESSTHAN: (a, b) => compare(a, b, (first, second) => first < second),
  GREATERTHAN: (a, b) => compare(a, b, (first, second) => first > second),
  LESSTHANEQUAL: (a, b) => compare(a, b, (first, second) => first <= second),
  GREATERTHANEQUAL: (a, b) => compare(a, b, (first, second) => first >= second),

  // Needs real booleans, so the text 'true' makes it false. `NOT` and `IF` go by truthiness
  // instead, where even the text 'false' counts as true.
  AND: (...conditions) => conditions.every((condition) => condition === true),
  OR: (...conditions) => conditions.includes(true),
  NOT: (condition) => !condition,
  IF: (condition, a, b) => (condition ? a : b),

  DATE: (year, month, day) =>
    year && month && day ? written([digits(year, 4), digits(month, 2), digits(day, 2)].join("-"), DATE) : "",
  DATEVALUE: (date) => written(date, DATE),
  DATETIMEVALUE: (date) => written(date, DATETIME),
  YEAR: (date) => partOf(date, 0),
  MONTH: (date) => partOf(date, 1),
  DAY: (date) => partOf(date, 2),
  TODAY: () => DatetimeUtil.macroDrivenDatetime("Today", DATE, null, "date"),
  NOW: () => DatetimeUtil.getCurrentDatetime(DATETIME),
  DATEDIFF: (start, end, unit) => {
    const asked = UNITS.get(unit);
    return asked ? durationBetween(start as DateValue, end as DateValue).as(asked) : 0;
  },

  SUMOF: overLines(sum),
  AVGOF: overLines((numbers) => sum(numbers) / numbers.length),
  MAXOF: overLines((numbers) => Math.max(...numbers)),
  MINOF: overLines((numbers) => Math.min(...numbers)),
};

/** The functions for formulas. Most have two names, such as `$ADD` and `$F.ADD`. */
export const functions = new Map<string, FormulaFunction>([["$FLOAT", numberIn]]);
for (const [name, run] of Object.entries(TABLE)) functions.set(`$${name}`, run).set(`$F.${name}`, run);

/** The number at the start of a text, or 0. */
function numberIn(value: unknown): number {
  const number = Number.parseFloat(String(value));
  return Number.isFinite(number) ? withoutRoundingErrors(number) : 0;
}

const DATE_LIKE = /[12]\d{3}[-:/.](0?[1-9]|1[0-2])[-:/.](0?\d|[12]\d|3[01])(?!\d)/;
/**
 * The whole text has to be a number: "12abc" is compared as text, although `numberIn` reads 12
 * from it.
 */
const NUMBER_LIKE = /^(-?\d+(\.\d+)?|\.\d+)$/;

/** Whether the values are compared as numbers. The number 0 isn't, but is compared like any other value. */
function areNumbers(...values: unknown[]): boolean {
  return values.every((value) => value && NUMBER_LIKE.test(String(value)) && !DATE_LIKE.test(String(value)));
}

/**
 * Numbers are checked before types, so 5 equals '5.0'. Values of different types that are neither
 * both empty nor both numbers are equal only if one is a boolean and both are truthy or both
 * falsy.
 */
function isEqual(a: unknown, b: unknown): boolean {
  if (isEmpty(a) && isEmpty(b)) return true; // formulas may test for null or for an empty text
  if (areNumbers(a, b)) return numberIn(a) === numberIn(b);
  if (typeof a === typeof b) return a === b;
  return (typeof a === "boolean" || typeof b === "boolean") && Boolean(a) === Boolean(b);
}

/**
 * Numbers come first, because '10' would sort before '9' as text. Text order also suits dates in
 * the save format, as their largest unit leads.
 */
function compare(a: unknown, b: unknown, test: Test): boolean {
  if (areNumbers(a, b)) return test(numberIn(a), numberIn(b));
  if (typeof a === "string" && typeof b === "string") return test(a, b);
  return test(orderOf(a), orderOf(b));
}

/**
 * Lists and records become NaN, for which all four comparisons are false. An empty text becomes 0.
 */
function orderOf(value: unknown): number {
  return typeof value === "object" && value ? Number.NaN : Number(value);
}

function digits(value: unknown, count: number): string {
  return String(value).padStart(count, "0").slice(-count);
}

function written(date: unknown, format: string): string {
  return date ? DatetimeUtil.getFormattedDatetime(date as DateValue, format) : "";
}

/**
 * Relies on a save format of year, month and day with dashes: index 1 of "2026-12-22" gives 12.
 */
function partOf(date: unknown, index: number): number | "" {
  const day = written(date, DATE);
  return day && Number(day.split("-")[index]);
}

/**
 * For less than a day, the time that has really passed, even in a night when the clocks change. Longer durations are counted in
 * days of equal length.
 */
function durationBetween(start: DateValue, end: DateValue) {
  const duration = DatetimeUtil.getDurationBetween(start, end);
  const areTimes = [start, end].every((each) => String(each).includes(":"));
  // The difference on the clock decides: 22:00 to 06:00 is 8 hours, so it goes on to be converted
  // and can turn out as 9.
  if (!areTimes || Math.abs(duration.as("days")) >= 1) return duration;
  const [from, to] = [start, end].map((each) => DatetimeUtil.convertToTimezone(String(each), null, true));
  return DatetimeUtil.getDurationBetween(from!, to!);
}

/** Combines one field of all lines into a number; 0 without lines. */
function overLines(sumUp: (numbers: number[]) => number): FormulaFunction {
  return (lines, field) => {
    // A missing list arrives as an empty text and counts as no lines. A missing or unreadable
    // field adds 0 and still counts in the average.
    const numbers = ((lines || []) as Record<string, unknown>[]).map((line) => numberIn(line[String(field)]));
    return numbers.length > 0 ? sumUp(numbers) : 0;
  };
}

function sum(numbers: number[]): number {
  return numbers.reduce((total, number) => total + number, 0);
}
