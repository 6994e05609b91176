/*
 * Drives the calendar carousel in a real browser and reads the outcome from its dates, its DOM and
 * the events it fires. The carousel holds three views, the current one in the middle and its
 * neighbours ready on both sides; moving on shifts them by one period. Most tests open a calendar
 * on 16 June 2026, a Tuesday, through `openOn`, act on it by method, key or mouse, and wait where
 * drawing or scrolling takes time. The screen is cleared after each test, so no calendar outlives
 * its own.
 */
import { afterEach, beforeAll, describe, expect, it, vi } from "vitest";
import { cdp, userEvent } from "vitest/browser";
import { clearScreen } from "#modules/com.tarvonel.client.ui.components.modern/src/testing/page";
import type { CalendarCarousel, CalendarCarouselOptions } from "#toolkit/calendar/carousel";
import type { CalendarEvent, CalendarEventRecord } from "#toolkit/calendar/events/event-record";
import { mouse, pause, preventLongPresses } from "#toolkit/testing/pointers";
import type { Model } from "#toolkit/toolkit";
import { prepareCalendar, showCalendar, storeOf } from "./testing/calendar.ts";

beforeAll(prepareCalendar);
afterEach(clearScreen);

const event = (start: string, end: string, title: string): CalendarEvent => ({ start, end, title });

async function openOn(date: Date, events: CalendarEvent[], settings: CalendarCarouselOptions) {
  const calendar = showCalendar(events, settings);
  calendar.setDate(date);
  // Waits for the neighbours as well as the current view, since tests look into the DOM right
  // afterwards and would find nothing in a view that isn't drawn.
  await vi.waitFor(() => expect(calendar.views.every(({ rendered }) => rendered)).toBe(true));
  return calendar;
}

/**
 * `getMonth` counts from zero, so one is added: June, month 5, reads "6/16".
 */
const dates = (calendar: CalendarCarousel) =>
  calendar.views.map(({ currentDate }) => `${currentDate.getMonth() + 1}/${currentDate.getDate()}`);

describe("a calendar", () => {
  // The dates are those after the step. By week, 6/9, 6/16 and 6/23 are ready at first; one step
  // back makes 6/9 the middle one and adds 6/2 before it.
  it.each([
    ["day", "next", "forward", ["6/16", "6/17", "6/18"]],
    ["week", "previous", "backward", ["6/2", "6/9", "6/16"]],
    ["month", "next", "forward", ["6/16", "7/16", "8/16"]],
  ] as const)("by %s has the %s one ready, and the one after it", async (viewMode, step, direction, expected) => {
    const calendar = await openOn(new Date(2026, 5, 16), [], { viewMode });
    const heard: unknown[] = [];
    // Compares at the moment of the event: listeners must already find the new view in
    // `calendar.view`.
    calendar.on("periodchange", (view, _min, _max, direction) => heard.push(view === calendar.view, direction));
    calendar.on("datechange", (view) => heard.push(view === calendar.view));
    calendar[step]();
    // The list also fixes the order and the number of events: one `periodchange`, then one
    // `datechange`.
    expect([dates(calendar), calendar.views.indexOf(calendar.view), heard]).toEqual([
      expected,
      1,
      [true, direction, true],
    ]);
  });

  it("stays where it is when others count on with its dates", async () => {
    const given = new Date(2026, 5, 16);
    const calendar = await openOn(given, [], { viewMode: "day" });
    // Changes both the date that was handed in and the one that was handed out. The calendar has
    // to keep copies, or its middle day would move to the 24th.
    for (const date of [given, calendar.getCurrentDate()]) date.setDate(date.getDate() + 8);
    expect(dates(calendar)).toEqual(["6/15", "6/16", "6/17"]);
  });

  it("moves by arrow keys, again and again, also from an event", async () => {
    const noon = event("2026-06-16 12:00:00", "2026-06-16 13:00:00", "Noon");
    const calendar = await openOn(new Date(2026, 5, 16), [noon], { viewMode: "month" });
    calendar.view.element.querySelector<HTMLElement>("[eventID]")!.focus();
    // The second key comes when the focused event's month is no longer the current one, and must
    // still be heard. Two steps from June make August the middle.
    await userEvent.keyboard("{ArrowRight}{ArrowRight}");
    expect(dates(calendar)).toEqual(["7/16", "8/16", "9/16"]);
  });

  it("keeps the box of an event when the office has mistyped its colour", async () => {
    const noon = event("2026-06-16 12:00:00", "2026-06-16 13:00:00", "Noon");
    const calendar = await openOn(new Date(2026, 5, 16), [noon], { viewMode: "day" });
    const bar = calendar.view.element.querySelector<HTMLElement>("[eventID]")!;
    // The colour before the mistake, to compare with later.
    const paper = getComputedStyle(bar).backgroundColor;
    // Lacks the `#`. A custom property accepts that, but a `background-color` computed from it
    // would become invalid and fall back to transparent.
    bar.style.setProperty("--priority", "ADDFFF");
    // The check for `color(` proves that there was a computed colour to keep; otherwise a box that
    // was transparent from the start would pass.
    expect([paper.startsWith("color("), getComputedStyle(bar).backgroundColor]).toEqual([true, paper]);
  });

  // A light colour gets dark signs, with a lightness of 0.24, and a dark colour gets white ones,
  // with a lightness of 1.
  it.each([
    ["#ADDFFF", "oklch(0.24 0 0)"],
    ["#00205B", "oklch(1 0 0)"],
  ])("shows the signs of an event on %s", async (color, sign) => {
    const noon = event("2026-06-16 12:00:00", "2026-06-16 13:00:00", "Noon");
    const calendar = await openOn(new Date(2026, 5, 16), [noon], { viewMode: "day" });
    const edge = document.createElement("div");
    // The stylesheet needs no more than this class and `--priority`, so the bar is built by hand
    // inside an event.
    edge.className = "dpxevent-colorbar";
    edge.style.setProperty("--priority", color);
    calendar.view.element.querySelector("[eventID]")!.append(edge);
    expect(getComputedStyle(edge).color).toBe(sign);
  });

  it("opens other days at the hour of the one before", async () => {
    const calendar = await openOn(new Date(2026, 5, 16), [], { viewMode: "day" });
    const told: unknown[] = [];
    calendar.on("timeslotchange", (position) => told.push(position));
    calendar.view.getScrollable()!.scrollTo(null, 775);
    calendar.next();
    // Jumps to a day that none of the three views was showing, so the hour can't simply have been
    // left over from a neighbour.
    calendar.setDate(new Date(2026, 6, 1));
    calendar.next();
    await vi.waitFor(() =>
      expect(calendar.views.map((view) => view.getScrollable()!.getPosition().y)).toEqual([775, 775, 775]),
    );
    // Listeners may be told other positions on the way, so the list need only contain this one.
    await vi.waitFor(() => expect(told).toContainEqual({ x: 0, y: 775 }));
  });

  it("stays where it is while an event is dragged, or where fingers don't move it", async () => {
    const calendar = showCalendar([], { viewMode: "day" });
    calendar.eventDragEnabled = true;
    // An empty object serves as the touch: the answer comes from the calendar's settings, not from
    // the finger.
    expect(calendar.onDragStart({} as TouchEvent)).toBe(false);
    calendar.eventDragEnabled = false;
    expect(calendar.onDragStart({} as TouchEvent)).toBe(true);
    expect(showCalendar([], { viewMode: "map", enableSwipeNavigate: false }).onDragStart({} as TouchEvent)).toBe(false);
  });

  it("turns from days to weeks around the same day, and back without what was there", async () => {
    const next = event("2026-06-17 12:00:00", "2026-06-17 13:00:00", "Next day");
    const calendar = await openOn(new Date(2026, 5, 16), [next], { viewMode: "day" });
    const directions: unknown[] = [];
    calendar.on("periodchange", (_view, _min, _max, direction) => directions.push(direction));
    calendar.setViewMode("week");
    // `periodchange` comes three times, as often as there are views, and without a direction,
    // because the middle date stays the same.
    expect([dates(calendar), directions]).toEqual([
      ["6/9", "6/16", "6/23"],
      ["none", "none", "none"],
    ]);
    // One week on, the middle is 6/23, and turning back to days has to start from there instead of
    // from the day shown before.
    calendar.next();
    calendar.setViewMode("day");
    // The 17th was the right-hand neighbour of the first day view. Its event would appear here if
    // an old view came back without being drawn anew.
    expect([dates(calendar)[1], calendar.view.element.textContent]).toEqual([
      "6/23",
      expect.not.stringContaining("Next day"),
    ]);
  });
});

describe("a view", () => {
  it("tells which day is tapped, once as a change, and nothing of days out of reach", async () => {
    // The 10th at eight o'clock, so the 9th lies before it and can't be chosen.
    const minDate = new Date(2026, 5, 10, 8);
    const calendar = await openOn(new Date(2026, 5, 16), [], { viewMode: "month", viewConfig: { minDate } });
    const heard: string[] = [];
    for (const name of ["selectionchange", "selectionmade"]) {
      calendar.on(name, (_view, date: Date) => heard.push(`${name} ${date.getDate()}`));
    }
    // The second tap on the 12th changes nothing but is still a choice, so `selectionmade` comes
    // twice and `selectionchange` once. The 9th yields neither.
    for (const day of [12, 12, 9]) await userEvent.click(calendar.view.getDateCell(new Date(2026, 5, day))!);
    expect(heard).toEqual(["selectionchange 12", "selectionmade 12", "selectionmade 12"]);
  });

  // Seven days run from Sunday the 14th to Saturday the 20th, five from Monday the 15th to Friday
  // the 19th. An event ending at the very first midnight still counts, while one starting at the
  // midnight after the last day doesn't. Events that reach into the five days from a weekend, or
  // out of them, belong to the week.
  it.each([
    [7, "2026-06-13 22:00", "2026-06-14 00:00", true],
    [7, "2026-06-21 00:00", "2026-06-21 01:00", false],
    [5, "2026-06-13 22:00", "2026-06-15 08:00", true],
    [5, "2026-06-19 22:00", "2026-06-20 02:00", true],
  ])("of a week with %d days: an event from %s to %s belongs to it: %s", (maxWeekDays, start, end, expected) => {
    const calendar = showCalendar([], { viewMode: "week", maxWeekDays });
    const week = calendar.setDate(new Date(2026, 5, 16));
    expect(week.eventFilterFn(new Date(start), new Date(end))).toBe(expected);
  });

  // With 0, hiding, changing and showing happen in one go, before an observer could report that
  // the calendar was away. With 50, it has time to notice.
  it.each([0, 50])("draws what has changed while it was hidden for %i ms when it comes back", async (time) => {
    const calendar = await openOn(new Date(2026, 5, 16), [], { viewMode: "month" });
    calendar.hide();
    if (time > 0) await pause(time);
    calendar.view.eventStore!.add(event("2026-06-16 12:00:00", "2026-06-16 13:00:00", "Noon") as never);
    calendar.refreshEvents();
    calendar.show();
    await vi.waitFor(() => expect(calendar.view.element.textContent).toContain("Noon"));
  });
});

describe("events", () => {
  // The titles contain tags on purpose: if they were drawn as HTML, the text would read "08"
  // instead of "<b>08</b>".
  const day = ["08", "09", "10", "11", "12"].map((hour) =>
    event(`2026-06-16 ${hour}:00:00`, `2026-06-16 ${hour}:30:00`, `<b>${hour}</b>`),
  );
  const linesOf = (calendar: CalendarCarousel) =>
    [...calendar.view.element.querySelectorAll("[eventID] li")].map(({ textContent }) => textContent);
  // Draws one line per event. When the calendar passes a `moreCount`, the line stands for that
  // many events that have no line of their own.
  const entry = (data: Record<string, unknown>) => {
    const line = document.createElement("li");
    line.textContent = String(data["moreCount"] ? `${data["moreCount"]} more` : data["title"]);
    return line as never;
  };

  // Four lines fit. With five events the last line is given up for the count, leaving three events
  // and 5 - 3 = 2 more.
  it.each([
    [4, ["<b>08</b>", "<b>09</b>", "<b>10</b>", "<b>11</b>"]],
    [5, ["<b>08</b>", "<b>09</b>", "<b>10</b>", "2 more"]],
  ])("of a month: %d on a day are listed from the earliest on", async (count, expected) => {
    // Reversed, so that the expected order can't come from the order in which the events were
    // added.
    const events = day.slice(0, count).toReversed();
    const calendar = await openOn(new Date(2026, 5, 16), events, {
      viewMode: "month",
      enableEventBars: { eventBarTpl: entry },
    });
    expect(linesOf(calendar)).toEqual(expected);
    const [list, cell] = [
      calendar.view.element.querySelector("[eventID]")!,
      calendar.view.getDateCell(new Date(2026, 5, 16))!,
    ];
    expect(list.closest("table")).toBeNull(); // a screen reader would read it as a part of the header "Sun" or of one day
    // As the list isn't inside the cell, its position has to be checked: flush with the cell's
    // left edge to within half a pixel, starting below its top and ending no lower than its
    // bottom.
    const [inside, around] = [list, cell].map((element) => element.getBoundingClientRect());
    expect(inside!.left).toBeCloseTo(around!.left, 0);
    expect(inside!.top).toBeGreaterThan(around!.top);
    expect(inside!.bottom).toBeLessThanOrEqual(around!.bottom);
  });

  it("of a day are dragged up and down by a mouse at once, and not opened by that", async () => {
    const visit = event("2026-06-16 09:00:00", "2026-06-16 10:00:00", "Visit");
    const calendar = await openOn(new Date(2026, 5, 16), [visit], { viewMode: "day" });
    const heard: unknown[] = [];
    calendar.on("eventdragend", (_record, minutes) => heard.push(minutes));
    calendar.on("eventtap", () => heard.push("tap"));
    calendar.view.getScrollable()!.scrollTo(null, 700);
    // Looked up anew each time, because drawing the events again may replace the element.
    const bar = () => calendar.view.element.querySelector<HTMLElement>("[eventID]")!;
    // Without long presses, a drag that works must have begun at once.
    preventLongPresses();
    for (const targetPosition of [
      { x: 140, y: 30 }, // sideways: moves nothing
      { x: 40, y: 81 },
    ]) {
      await userEvent.dragAndDrop(bar(), bar(), { sourcePosition: { x: 40, y: 20 }, targetPosition, force: true });
    }
    // The second drag goes from 20 to 81, which is 61 pixels. At 100 pixels an hour that is a
    // little over 36 minutes. No "tap" may follow from letting go.
    await vi.waitFor(() => expect(heard).toEqual([36]));
    // A later click must count again: ignoring the tap that ends a drag must not swallow the next
    // one.
    await userEvent.click(bar());
    expect(heard).toEqual([36, "tap"]);
  });

  it("of a month can all be scrolled to in a low window", async () => {
    const settings = { viewMode: "month", height: 400, enableEventBars: { eventBarTpl: entry } } as const;
    const calendar = await openOn(new Date(2026, 5, 16), day, settings);
    const list = calendar.view.element.querySelector("[eventID]")!;
    const end = () => list.querySelector("li:last-of-type")!.getBoundingClientRect().bottom;
    // Makes sure that the last line is out of sight at first, or the scrolling below would prove
    // nothing. The one pixel allows for fractions.
    expect(end()).toBeGreaterThan(list.getBoundingClientRect().bottom + 1);
    await userEvent.wheel(list, { delta: { y: 200 } });
    await vi.waitFor(() => expect(end()).toBeLessThanOrEqual(list.getBoundingClientRect().bottom + 1));
  });

  it("tell a tap and a long press, of which the lifting finger is no second one, and mark one event", async () => {
    const events = [day[0]!, event("2026-06-17 08:00:00", "2026-06-17 09:00:00", "Next day")];
    const calendar = await openOn(new Date(2026, 5, 16), events, { viewMode: "month" });
    const heard: string[] = [];
    // `selectionmade` is included to show that touching an event doesn't choose its day as well.
    for (const name of ["eventtap", "eventlongpress", "selectionmade"]) {
      calendar.on(name, (record: Model) => heard.push(`${name} ${record.get("title")}`));
    }
    const [first, second] = calendar.view.element.querySelectorAll<HTMLElement>("[eventID]");
    await userEvent.click(first!);
    const { x, y } = second!.getBoundingClientRect();
    const start = Date.now();
    await mouse("mousePressed", start, x + 5, y + 5);
    // Waits for the long press while the button is still down; releasing earlier would make it a
    // tap.
    await vi.waitFor(() => expect(heard).toHaveLength(2), { timeout: 5000 });
    await mouse("mouseReleased", start + 1000, x + 5, y + 5);
    expect(heard).toEqual(["eventtap <b>08</b>", "eventlongpress Next day"]);
    // Pressing the second event takes the mark away from the first.
    expect([first, second].map((bar) => bar!.classList.contains("event-bar-selected"))).toEqual([false, true]);
    calendar.view.deselectEventBars();
    expect(second!.classList.contains("event-bar-selected")).toBe(false);
    second!.focus();
    // Enter on a focused event does the same as a tap.
    await userEvent.keyboard("{Enter}");
    expect(heard.at(-1)).toBe("eventtap Next day");
  });

  it("are marked by dots on every day that they touch, also after 25 hours", async () => {
    const setZone = (timezoneId: string) =>
      cdp().send("Emulation.setTimezoneOverride" as never, { timezoneId } as never);
    // In Berlin the clocks go back on 25 October 2026, so that day has 25 hours. Counting on by 24
    // hours from its midnight gives 23:00 on the same day, and the 26th would be missed.
    await setZone("Europe/Berlin");
    const night = event("2026-10-25 23:00:00", "2026-10-26 01:00:00", "Night");
    const calendar = showCalendar([night], { viewMode: "month", enableSimpleEvents: { wrapperCls: "own" } });
    calendar.setDate(new Date(2026, 9, 16));
    // The text of the cell around a dot is its day of the month.
    const marked = () =>
      [...calendar.view.element.querySelectorAll(".simple-event")].map((dot) => dot.closest("td")!.textContent!.trim());
    await vi.waitFor(() => expect(marked()).toEqual(["25", "26"]));
    const dot = calendar.view.element.querySelector<HTMLElement>(".simple-event")!;
    expect([dot.offsetWidth, dot.offsetHeight]).toEqual([10, 10]);
    await setZone("");
    // Events removed while the dots are hidden must not reappear with them.
    calendar.view.hideEvents!();
    calendar.view.eventStore!.removeAll();
    calendar.refreshEvents();
    calendar.view.showEvents!();
    calendar.refreshEvents();
    expect(marked()).toEqual([]);
  });

  it("keep the time that they state, whatever the clock of the device, also when it changes", () => {
    // On this day clocks in much of Europe skip from 2:00 to 3:00. A `Date` there would turn 02:30
    // into 03:30, but the record has to say 2 * 60 + 30 = 150.
    const record = storeOf([event("2026-03-29 02:30:00", "2026-03-29 03:15:00", "Early")]).getAt(0);
    const minutes = () => ["start", "end"].map((field) => (record as CalendarEventRecord).minutesOf(field));
    expect(minutes()).toEqual([150, 195]);
    // A new value has to replace the remembered minutes, here 4 * 60 = 240, and committing must
    // not bring the old ones back.
    record!.set("end", "2026-03-29T04:00:00");
    expect([minutes(), record!.get("end")]).toEqual([[150, 240], new Date(2026, 2, 29, 4)]);
    record!.commit();
    expect(minutes()).toEqual([150, 240]);
  });
});
