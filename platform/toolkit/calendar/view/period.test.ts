// Checks how months, weeks and days are cut into cells, above all where the clocks change and a
// local day lacks an hour or even its midnight. Two tables compare moves and cell ranges as local
// dates, and single tests look at the hours. The last two tests switch the time zone of the whole
// process and leave it so, which makes the order of the tests matter.
process.env["TZ"] = "Europe/Berlin"; // clocks go forward on 29 March 2026, at 02:00

import { describe, expect, it } from "vitest";
import { PERIODS, type ViewMode } from "./period.ts";

/**
 * Reads the local parts, because toISOString would turn a midnight in Berlin into the day before.
 */
const format = (date: Date) =>
  [date.getFullYear(), date.getMonth() + 1, date.getDate()].map((part) => String(part).padStart(2, "0")).join("-");

describe("a period", () => {
  it.each<[ViewMode, string, number, string]>([
    ["MONTH", "2026-03-31", -1, "2026-02-28"],
    ["MONTH", "2028-01-31", 1, "2028-02-29"],
    ["MONTH", "2026-12-15", 1, "2027-01-15"],
    ["WEEK", "2026-03-25", 1, "2026-04-01"],
    ["DAY", "2026-03-29", -1, "2026-03-28"],
  ])("%s: from %s by %d to %s", (mode, from, periods, to) => {
    expect(format(PERIODS[mode].getDeltaDate(new Date(`${from}T00:00`), periods))).toBe(to);
  });

  // August 2026 begins on a Saturday: the 6 days before it and its own 31 make 37, rounded up to
  // 42 cells.
  it.each<[ViewMode, number, string, string, string, number]>([
    ["MONTH", 0, "2026-02-10", "2026-02-01", "2026-02-28", 28],
    ["MONTH", 0, "2026-08-31", "2026-07-26", "2026-09-05", 42],
    ["MONTH", 1, "2026-03-10", "2026-02-23", "2026-04-05", 42],
    ["WEEK", 0, "2026-04-01", "2026-03-29", "2026-04-04", 336],
    ["WEEK", 1, "2026-03-29", "2026-03-23", "2026-03-29", 336],
  ])("%s, weeks from %d: the cells around %s go from %s to %s", (mode, weekStart, date, first, last, count) => {
    const { getStartDate, getTotalDays, getCellDate } = PERIODS[mode];
    const start = getStartDate(new Date(`${date}T12:00`), weekStart);
    const total = getTotalDays(new Date(`${date}T12:00`), weekStart);
    expect([format(start), format(getCellDate(start, total - 1)), total]).toEqual([first, last, count]);
  });

  it("has a row for every half hour, also on a day whose clock is changed", () => {
    // Position 67 is 1 day and 19 rows, so 9:30; counted in elapsed time it would be 10:30.
    const monday = PERIODS.WEEK.getCellDate(new Date(2026, 2, 29), 48 + 19);
    expect([format(monday), monday.getHours(), monday.getMinutes()]).toEqual(["2026-03-30", 9, 30]);
  });

  it("begins each day of a month at its own midnight, also after a Sunday that has none", () => {
    process.env["TZ"] = "Atlantic/Azores";
    const sunday = PERIODS.MONTH.getStartDate(new Date(2027, 3, 1), 0);
    const [first, second] = [0, 1].map((day) => PERIODS.MONTH.getCellDate(sunday, day));
    expect([first!.getHours(), second!.getHours()]).toEqual([1, 0]);
  });

  it("begins a week at the midnight of its Sunday, also around a Friday that has none", () => {
    process.env["TZ"] = "Africa/Cairo";
    // Compares the exact time, so a start that is off by an hour fails too.
    expect(PERIODS.WEEK.getStartDate(new Date(2027, 3, 30, 12), 0)).toEqual(new Date(2027, 3, 25));
  });
});
