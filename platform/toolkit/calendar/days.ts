/**
 * Days as the calendar counts them. Its dates carry the user's clock: what they show on the device is what the user's watch
 * shows, wherever the device is.
 */
import { DatetimeUtil } from "#lib/datetimeutils";

/** Now, by the user's clock. */
export function userNow(): Date {
  return DatetimeUtil.parseDate(DatetimeUtil.getCurrentDatetime("YYYY-MM-DD HH:mm:ss"));
}

export function startOfDay(date: Date): Date {
  return new Date(date.getFullYear(), date.getMonth(), date.getDate());
}

/** The same time of day, some days on. */
export function addDays(date: Date, days: number): Date {
  const moved = new Date(date);
  moved.setDate(date.getDate() + days);
  return moved;
}

/** The same day of another month, or its last one where the month is shorter. */
export function addMonths(date: Date, months: number): Date {
  const moved = new Date(date);
  moved.setMonth(date.getMonth() + months, 1);
  const lastDay = new Date(moved.getFullYear(), moved.getMonth() + 1, 0).getDate();
  moved.setDate(Math.min(date.getDate(), lastDay));
  return moved;
}

/** The first day of the week that a date lies in; 0 begins weeks on Sunday. */
export function startOfWeek(date: Date, weekStart: number): Date {
  return startOfDay(addDays(date, -((date.getDay() - weekStart + 7) % 7)));
}

export function isSameDay(date: Date, other?: Date | null): boolean {
  return Boolean(other) && startOfDay(date).getTime() === startOfDay(other!).getTime();
}

export function isWeekend(date: Date): boolean {
  return date.getDay() === 0 || date.getDay() === 6;
}
