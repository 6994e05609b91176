/**
 * Dates of the calendar are in the user's time zone: `getHours()` returns what the user's watch shows, whatever time zone the
 * device is set to.
 */
import { DatetimeUtil } from "#lib/datetimeutils";

/** Now, by the user's clock. */
export function userNow(): Date {
  return DatetimeUtil.parseDate(DatetimeUtil.getCurrentDatetime("YYYY-MM-DD HH:mm:ss"));
}

export function startOfDay(date: Date): Date {
  return new Date(date.getFullYear(), date.getMonth(), date.getDate());
}

/** The same time of day, some days later. */
export function addDays(date: Date, days: number): Date {
  const moved = new Date(date);
  moved.setDate(date.getDate() + days);
  return moved;
}

/** The same day of another month, or the last day if that month is shorter. */
export function addMonths(date: Date, months: number): Date {
  const moved = new Date(date);
  moved.setMonth(date.getMonth() + months, 1);
  const lastDay = new Date(moved.getFullYear(), moved.getMonth() + 1, 0).getDate();
  moved.setDate(Math.min(date.getDate(), lastDay));
  return moved;
}

/** The first day of a date's week. `weekStart` 0 is Sunday. */
export function startOfWeek(date: Date, weekStart: number): Date {
  return startOfDay(addDays(date, -((date.getDay() - weekStart + 7) % 7)));
}

export function isSameDay(date: Date, other?: Date | null): boolean {
  return Boolean(other) && startOfDay(date).getTime() === startOfDay(other!).getTime();
}

export function isWeekend(date: Date): boolean {
  return date.getDay() === 0 || date.getDay() === 6;
}
