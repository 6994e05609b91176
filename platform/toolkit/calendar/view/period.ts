import { addDays, addMonths, startOfDay, startOfWeek } from "../days.ts";

export type ViewMode = "MONTH" | "WEEK" | "DAY" | "MAP";

/** Days and weeks are shown in rows of half an hour. */
export const SLOT_MINUTES = 30;
export const SLOTS_PER_DAY = (24 * 60) / SLOT_MINUTES;

/** How a calendar divides time in one of its view modes: month, week or day. */
export interface Period {
  /** The date of the first cell of the period around a date. */
  getStartDate(date: Date, weekStart: number): Date;
  getTotalDays(date: Date, weekStart: number): number;
  /** The date of the cell at a position. */
  getCellDate(start: Date, index: number): Date;
  /** A date moved by a number of periods. */
  getDeltaDate(date: Date, periods: number): Date;
  /** The first and the last day. */
  getMinMax(date: Date, weekStart: number): { min: Date; max: Date };
  /** The format of the date in a cell's attribute. */
  readonly dateAttributeFormat: string;
}

const day: Period = {
  getStartDate: startOfDay,
  getTotalDays: () => SLOTS_PER_DAY,
  getCellDate: slotOf,
  getDeltaDate: addDays,
  getMinMax: (date) => ({ min: startOfDay(date), max: startOfDay(date) }),
  dateAttributeFormat: "YYYY-MM-DD HH:mm",
};

const week: Period = {
  ...day,
  getStartDate: startOfWeek,
  getTotalDays: () => 7 * SLOTS_PER_DAY,
  getDeltaDate: (date, weeks) => addDays(date, 7 * weeks),
  getMinMax: (date, weekStart) => {
    const min = startOfWeek(date, weekStart);
    return { min, max: addDays(min, 6) };
  },
};

const month: Period = {
  getStartDate: (date, weekStart) => startOfWeek(firstOfMonth(date), weekStart),
  getTotalDays: (date, weekStart) => {
    const before = (firstOfMonth(date).getDay() - weekStart + 7) % 7;
    return Math.ceil((before + lastOfMonth(date).getDate()) / 7) * 7;
  },
  getCellDate: midnightOf,
  getDeltaDate: addMonths,
  getMinMax: (date) => ({ min: firstOfMonth(date), max: lastOfMonth(date) }),
  dateAttributeFormat: "YYYY-MM-DD",
};

const map: Period = { ...day, getTotalDays: () => 1, getCellDate: addDays, dateAttributeFormat: "YYYY-MM-DD" };

export const PERIODS: Record<ViewMode, Period> = { MONTH: month, WEEK: week, DAY: day, MAP: map };

/** Half hours by the clock, so that a day has 48 of them even when the clocks change. */
function slotOf(start: Date, index: number): Date {
  const date = addDays(start, Math.floor(index / SLOTS_PER_DAY));
  date.setHours(0, (index % SLOTS_PER_DAY) * SLOT_MINUTES);
  return date;
}

/** Computed for each day: if the clocks go forward at midnight, the day begins at one o'clock, and only that day. */
function midnightOf(start: Date, index: number): Date {
  return startOfDay(addDays(start, index));
}

function firstOfMonth(date: Date): Date {
  return new Date(date.getFullYear(), date.getMonth(), 1);
}

function lastOfMonth(date: Date): Date {
  return new Date(date.getFullYear(), date.getMonth() + 1, 0);
}
