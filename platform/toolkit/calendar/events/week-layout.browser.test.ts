/*
 * Draws calendars in a real browser and measures where the bars of events end up, so that layout,
 * styles and time zones are tested together. The tests hand plain event records to `look`, which
 * shows them, waits for the drawing and turns the measured boxes into hours of the day and pixel
 * positions. Expectations then compare times, widths or overlaps with those numbers. The page and
 * the time zone are shared by the tests, so whatever one of them changes is undone when it ends.
 */
import { afterEach, beforeAll, expect, it, onTestFinished, vi } from "vitest";
import { cdp } from "vitest/browser";
import { DatetimeUtil } from "#lib/datetimeutils";
import { showCalendar } from "../../testing/calendar.ts";
import { clearScreen, prepareWidgets } from "../../testing/page.ts";
import type { CalendarCarouselOptions } from "../carousel.ts";
import { addCalendarStyles } from "../look.ts";
import { defineShared } from "../vocabulary.ts";
import type { CalendarEvent } from "./event-record.ts";

beforeAll(() => {
  prepareWidgets();
  // The measured boxes depend on these styles, so they have to be there before the first calendar
  // is drawn.
  addCalendarStyles();
  defineShared("testing.calendar");
});
afterEach(async () => {
  clearScreen();
  // The override belongs to the page and not to a test, so without this call the next test would
  // run in the zone of the last one.
  await cdp().send("Emulation.setTimezoneOverride" as never, { timezoneId: "" } as never);
});

interface Bar {
  title: string;
  /** The beginning and end of the bar, in half hours since midnight. */
  from: number;
  to: number;
  box: DOMRect;
}

/** Shows the day or week of a date, and returns the bars on it. */
async function look(
  date: Date,
  viewMode: "day" | "week",
  events: CalendarEvent[],
  settings: CalendarCarouselOptions = {},
): Promise<Bar[]> {
  const calendar = showCalendar(events, { viewMode, ...settings });
  const view = calendar.setDate(date);
  // A view may draw only in a later frame. Without the wait there might be no grid to measure yet.
  await vi.waitFor(() => expect(view.rendered).toBe(true));
  const grid = view.element.querySelector(".calendar-times")!.getBoundingClientRect();
  return [...view.element.querySelectorAll<HTMLElement>("[eventID]")].map((bar) => {
    const box = bar.getBoundingClientRect();
    // Two slots of 50 pixels make an hour, so dividing by 100 gives hours: a bar 1025 pixels below
    // the top of the grid begins at 10.25, a quarter past ten. Subtracting the top of the grid
    // makes the result independent of scrolling.
    return { title: bar.textContent!, from: (box.top - grid.top) / 100, to: (box.bottom - grid.top) / 100, box };
  });
}

const time = (minutes: number) =>
  [Math.floor(minutes / 60), minutes % 60, 0].map((part) => String(part).padStart(2, "0")).join(":");

it.each([
  ["day", 40],
  ["week", 200],
] as const)("shows on a %s each of %d events, at its time and beside all others", async (viewMode, count) => {
  const days = viewMode === "day" ? 1 : 7;
  const events = Array.from({ length: count }, (_, index) => {
    const day = `2026-06-${14 + (index % days)}`;
    // Scatters the events without randomness: starts lie between 0 and 1379 minutes, lengths
    // between 5 and 184. Event 1 starts at minute 397 and lasts 36, from 06:37 to 07:13. The end
    // is capped at 23:59 below, so no event runs into the next day and adds a second bar.
    const [start, length] = [(index * 397) % 1380, 5 + ((index * 31) % 180)];
    return {
      title: String(start),
      start: `${day} ${time(start)}`,
      end: `${day} ${time(Math.min(start + length, 1439))}`,
    };
  });
  const bars = await look(new Date(2026, 5, 14), viewMode, events);
  expect(bars).toHaveLength(count);
  for (const { title, from, box } of bars) {
    // The title carries the start in minutes, which ties a bar to its event. The tolerance is half
    // a minute.
    expect(from * 60).toBeCloseTo(Number(title), 0);
    expect(Math.min(box.width, box.height)).toBeGreaterThan(4);
    // Two boxes cover each other only if they overlap in both directions. The tenth of a pixel
    // allows for rounding where neighbours merely touch.
    const covering = bars.filter(
      (other) =>
        other.box !== box &&
        Math.min(other.box.right, box.right) - Math.max(other.box.left, box.left) > 0.1 &&
        Math.min(other.box.bottom, box.bottom) - Math.max(other.box.top, box.top) > 0.1,
    );
    expect(covering).toEqual([]);
  }
});

it.each([
  ["up to midnight", "UTC", "2026-03-29 22:00:00", "2026-03-30 00:00:00", [22, 24]],
  ["of a few minutes", "UTC", "2026-03-29 10:15:00", "2026-03-29 10:20:00", [10.25, 10.75]],
  [
    "at an hour that the device's clock skips",
    "Europe/Berlin",
    "2026-03-29 02:30:00",
    "2026-03-29 03:30:00",
    [2.5, 3.5],
  ],
  ["over an hour that it skips", "Europe/Berlin", "2026-03-29 01:00:00", "2026-03-29 05:00:00", [1, 5]],
  ["after an hour that it has twice", "Europe/Berlin", "2026-10-25 08:00:00", "2026-10-25 09:00:00", [8, 9]],
])("shows an event %s on its day alone", async (_, timezoneId, start, end, expected) => {
  // Has to come before the dates below are created, because they are read in the emulated zone.
  await cdp().send("Emulation.setTimezoneOverride" as never, { timezoneId } as never);
  const day = new Date(`${start.slice(0, 10)}T12:00`);
  // Counts by calendar date instead of adding 24 hours, since a day on which the clocks change is
  // shorter or longer.
  const next = new Date(day.getFullYear(), day.getMonth(), day.getDate() + 1);
  const [bars, barsOfNextDay] = [await look(day, "day", [{ start, end }]), await look(next, "day", [{ start, end }])];
  expect([bars.map(({ from, to }) => [from, to]), barsOfNextDay]).toEqual([[expected], []]);
});

it.each([
  ["day", [[0, 3]]],
  ["week", [[22, 24], [0, 3]]], // biome-ignore format: pairs of hours
] as const)("goes on with an event after midnight on a %s, also in another look", async (viewMode, expected) => {
  const night = { start: "2026-06-15 22:00:00", end: "2026-06-16 03:00:00" };
  const enableEventBars = { eventBarCls: "own-bar", eventWrapperCls: "own-layer" };
  const bars = await look(new Date(2026, 5, 16), viewMode, [night], { enableEventBars });
  expect(bars.map(({ from, to }) => [from, to])).toEqual(expected);
  expect(bars[0]!.box.left).toBeGreaterThanOrEqual(50); // beside the hours
});

it("shows events whose times name a zone on the user's clock", async () => {
  DatetimeUtil.setTimezone("Europe/Berlin");
  // Resets the zone even if an expectation fails.
  onTestFinished(() => DatetimeUtil.setTimezone("UTC"));
  const starts = ["2016-01-10T09:30:00Z", "2016-01-10T09:30:00.000+0000", "2016-01-10T14:30:00+05:00"];
  const events = starts.map((start) => ({ start, end: "2016-01-10 11:30:00" }));
  const bars = await look(new Date(2016, 0, 10), "day", events);
  expect(bars.map(({ from, to }) => [from, to])).toEqual(starts.map(() => [10.5, 11.5]));
});

it("puts events under their days, also from Monday to Friday", async () => {
  const events = [15, 17, 17, 20].map((day) => ({ start: `2026-06-${day} 08:00:00`, end: `2026-06-${day} 09:00:00` }));
  const week = await look(new Date(2026, 5, 16), "week", events);
  // A bar is narrower than its share by the spacing, here one pixel. Monday's event is alone, so
  // its bar gives the width of a day.
  const day = week[0]!.box.width + 1;
  const columns = (bars: Bar[], width: number) =>
    bars.map(({ box }) => [(box.left - 50) / width, (box.width + 1) / width].map((part) => Number(part.toFixed(2))));
  expect(columns(week, day)).toEqual([
    [1, 1],
    [3, 0.5],
    [3.5, 0.5],
    [6, 1],
  ]);
  clearScreen();
  const workdays = await look(new Date(2026, 5, 16), "week", events, { maxWeekDays: 5 });
  // Five days now fill the space of seven. Monday moves from column 1 to column 0, and Saturday's
  // event disappears.
  expect(columns(workdays, (day * 7) / 5)).toEqual([
    [0, 1],
    [2, 0.5],
    [2.5, 0.5],
  ]);
});

it("begins beside the hours, which stay whole if the browser enlarges texts", async () => {
  const enlarged = document.createElement("style");
  enlarged.textContent = ".x-inner:has(> .calendar-carousel), .time { font-size: 28px !important }";
  document.head.append(enlarged);
  onTestFinished(() => enlarged.remove());
  const [bar] = await look(new Date(2026, 5, 16), "day", [{ start: "2026-06-16 08:00", end: "2026-06-16 09:00" }]);
  // Skips the carousel's inert views, whose hours are not the ones beside the measured bar.
  const column = document.querySelector(".calendar-view:not([inert]) .time")!;
  expect(column.scrollWidth).toBe(column.clientWidth);
  expect(bar!.box.left).toBeCloseTo(column.getBoundingClientRect().right, 0);
});

it("makes only the bars of a crowded hour narrow, and those that touch", async () => {
  const hours = [...Array.from({ length: 8 }, () => 8), 12, 12, 15, 18, 19];
  const events = hours.map((hour) => ({
    title: String(hour),
    start: `2026-06-15 ${time(hour * 60)}`,
    end: `2026-06-15 ${time(hour * 60 + 60)}`,
  }));
  const bars = await look(new Date(2026, 5, 15), "day", events);
  const whole = bars.find(({ title }) => title === "15")!.box.width;
  // Rounds because the spacing is taken from every bar, so that the quotient is slightly above the
  // number of sharers.
  const sharers = bars.map(({ title, box }) => [Number(title), Math.round(whole / box.width)]);
  expect(sharers).toEqual(hours.map((hour) => [hour, { 8: 8, 15: 1 }[hour] ?? 2]));
});

it("leaves short visits their whole width where the next one begins half an hour later, not sooner", async () => {
  const events = [480, 510, 540, 560].map((start) => ({
    start: `2026-06-15 ${time(start)}`,
    end: `2026-06-15 ${time(start + 15)}`,
  }));
  const bars = await look(new Date(2026, 5, 15), "day", events);
  const whole = bars[0]!.box.width;
  // The visits at 8:00 and 8:30 are followed half an hour later, so their bars of 50 pixels are
  // cut to 48, which leaves a gap of 2. The visit at 9:00 is followed after 20 minutes, about 33
  // pixels; its bar keeps its 50 pixels, overlaps the next one and shares the width with it.
  expect(bars.map(({ box }) => [Math.round(whole / box.width), box.height])).toEqual([
    [1, 48],
    [1, 48],
    [2, 50],
    [2, 50],
  ]);
});
