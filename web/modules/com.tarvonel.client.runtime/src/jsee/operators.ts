import { DatetimeUtil, type DateValue } from "#lib/datetimeutils";
import { toServersTimeOfDay } from "#lib/datetimeutils/time-of-day";
import { isTrue } from "#lib/utils";

/** A day of the user's calendar, as a text that sorts in the right order. */
type Day = string;

const DAY = "YYYY-MM-DD";

/** A comparison with a missing value is neither true nor false. */
export type Result = boolean | "missing value";

type Operator = (left: unknown, right: unknown) => Result;

const isEqual = (left: unknown, right: unknown) => order(left, right) === 0;
const texts = (value: unknown, separator: RegExp) =>
  String(value)
    .split(separator)
    .map((text) => text.trim());
/** Records separate choices by semicolons. People also separate them by commas, but a comma may be part of a choice, too. */
const haveCommon = (field: unknown, list: unknown) => {
  const listed = [...texts(list, /;/), ...texts(list, /[;,]/)];
  return texts(field, /;/).some((text) => listed.includes(text));
};

/** The comparisons, by name. Those that begin with `$DATE` compare whole days. */
export const operators: Record<string, Operator> = {
  $ISNULL: (left) => isMissing(left) || left === "",
  $ISNOTNULL: (left) => !isMissing(left) && left !== "",
  ...withBothValues({
    $EQ: isEqual,
    $NE: (left, right) => !isEqual(left, right),
    $GT: (left, right) => order(left, right) > 0,
    $GE: (left, right) => order(left, right) >= 0,
    $LT: (left, right) => order(left, right) < 0,
    $LE: (left, right) => order(left, right) <= 0,
    $STARTS: (left, right) => String(left).startsWith(String(right)),
    $CONTAINS: (left, right) => String(left).includes(String(right)),
    $NOTCONTAINS: (left, right) => !String(left).includes(String(right)),
    $IN: haveCommon,
    $NOTIN: (left, right) => !haveCommon(left, right),
  }),
};
for (const name of ["EQ", "NE", "GT", "GE", "LT", "LE", "ISNULL", "ISNOTNULL"]) {
  const compare = operators[`$${name}`]!;
  operators[`$DATE${name}`] = (left, right) => compare(dayOf(left), dayOf(right));
}

/** The functions that make a value comparable, by name. */
export const values: Record<string, (value?: unknown) => unknown> = {
  $NUMBER: (value) => (isMissing(value) || value === "" ? null : Number(value)),
  Number,
  $BOOLEAN: isTrue,
  $DATE: toDate,
  $TIMEZONEDATE: (value) => dayOf(toDate(value)),
  $DATETODAY: () => toDate("Today"),
  $DATETOMORROW: () => toDate("Tomorrow"),
  $DATEYESTERDAY: () => toDate("Yesterday"),
  $DATENOW: () => toDate("Now"),
};

function withBothValues(
  comparisons: Record<string, (left: unknown, right: unknown) => boolean>,
): Record<string, Operator> {
  return Object.fromEntries(
    Object.entries(comparisons).map(([name, compare]) => [
      name,
      (left, right) => (isMissing(left) || isMissing(right) ? "missing value" : compare(left, right)),
    ]),
  );
}

function isMissing(value: unknown): boolean {
  return value === null || value === undefined;
}

/**
 * Negative if the first value comes first, 0 if both are equal. NaN if they can't be compared, so that no comparison is true.
 */
function order(left: unknown, right: unknown): number {
  if (left instanceof Date !== right instanceof Date) return order(dayOf(left), dayOf(right));
  if (left instanceof Date || typeof left === "number" || typeof right === "number") {
    return Number(left) - Number(right);
  }
  // "08:00" on the device is "08:00:00.000Z" if somebody has copied it from the org
  const [first, second] = [left, right].map((value) => String(toServersTimeOfDay(value))) as [string, string];
  return first < second ? -1 : first > second ? 1 : 0;
}

/**
 * A point in time, or a day; null for a value that is neither. A text with a time is in server time. A `Date` shows the time on
 * the user's clock, as the dates of pages do. "Today" and similar words mean the user's days, too.
 */
function toDate(value: unknown): Date | Day | null {
  if (typeof value === "string" && !value.includes(":")) return readDay(value);
  const text = typeof value === "string" ? value : DatetimeUtil.convertDatetimeForSave(value as DateValue);
  const moment = text ? DatetimeUtil.parseGMTDate(text) : null;
  return DatetimeUtil.isValidDate(moment) ? moment : null;
}

function readDay(text: string): Date | Day | null {
  if (!text) return null;
  if (/^\d{4}-\d\d-\d\d$/.test(text)) return text;
  const name = text.toLowerCase();
  if (name === "now") return new Date();
  if (["yesterday", "today", "tomorrow"].includes(name)) {
    return DatetimeUtil.macroDrivenDatetime(name, DAY, "HH:mm:ss").slice(0, DAY.length);
  }
  return DatetimeUtil.getFormattedDatetime(text, DAY) || null;
}

function dayOf(value: unknown): unknown {
  return value instanceof Date ? DatetimeUtil.convertToTimezone(value.toISOString()).slice(0, DAY.length) : value;
}
