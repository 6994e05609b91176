/*
 * Checks what the bar templates write for an appointment, and whether that text fits. The first
 * tests render a template into a loose element and compare its words or signs, which needs no
 * calendar. The later ones show events in a real calendar, wait until the view is rendered and
 * measure rectangles, since only a browser's layout can tell whether a line is cut off. Those
 * measurements depend on the preparation that runs before all tests.
 */
import { render } from "lit-html";
import { beforeAll, expect, it, vi } from "vitest";
import "#lib/framework";
import {
  prepareCalendar,
  showCalendar,
} from "#modules/com.tarvonel.client.ui.components.largemodern.calendar/src/testing/calendar";
import type { CalendarEvent } from "#toolkit/calendar/events/event-record";
import type { Row } from "#toolkit/toolkit";
import { dayBar, monthLine, weekBar } from "./event-bars.ts";

beforeAll(prepareCalendar);

/**
 * The semicolon separates two tasks, and the markup must come out as plain characters: an expected
 * text that contains the tags fails if they are ever parsed as elements.
 */
const visit = { woName: "WO-1", account: "Dairy", location: "Kiel", subject: "Pump; <b>Seal</b>" };

/**
 * Returns the trimmed text of the list item or of the innermost elements in the text area, in
 * document order. Wrappers are skipped because they contain a div themselves, so each task counts
 * as a text of its own.
 */
function read(template: typeof dayBar, event: Partial<CalendarEvent>): string[] {
  const bar = document.createElement("div");
  render(template(event as Row), bar);
  const words = [...bar.querySelectorAll("li, .dpxevent-text div:not(:has(div))")];
  return words.map(({ textContent }) => textContent!.trim());
}

it.each([
  ["who and where", visit, ["WO-1", "Dairy", "Kiel"]],
  ["the tasks of a visit to an unknown place", { ...visit, location: "" }, ["WO-1", "Dairy", "Pump", "<b>Seal</b>"]],
  ["the subject alone without a work order", { ...visit, woName: "" }, ["Pump; <b>Seal</b>"]],
  ["that nobody has named it", {}, ["No Subject"]],
  [
    "what the org wants to be read, after the day",
    { ...visit, techSubject: "A\nB", multiDayEvent: true, multiDayEventIndex: 2 },
    ["Day 2", "A\nB"],
  ],
])("an appointment on a day says %s", (_, event, expected) => {
  expect(read(dayBar, event)).toEqual(expected);
});

// The second row has a work order but no customer, and the third a customer but no work order;
// neither may show a customer's name. The last shows that a count of further events wins over
// everything else.
it.each([
  [visit, "Dairy"],
  [{ ...visit, account: "" }, "Pump; <b>Seal</b>"],
  [{ woName: "", account: "Dairy", subject: "" }, "No Subject"],
  [{ woName: "", account: "", subject: "", moreCount: 2 }, "2 More..."],
])("a line of a month for %o is %s", (event, expected) => {
  expect(read(monthLine, event)).toEqual([expected]);
});

it.each([
  ["High", true],
  ["Critical", false], // an office's own priority, which must not look less urgent than others
])("of the priority %s has a sign: %s", (priority, expected) => {
  const bar = document.createElement("div");
  render(dayBar({ priority }), bar);
  // The icon is in the bar for either priority, so the test must look at its hidden state and not
  // at its presence.
  expect(bar.querySelector<HTMLElement>(".dpxevent-signs i")!.hidden).toBe(!expected);
});

it("shows its signs below each other also while it scrolls out of sight", async () => {
  const urgent = {
    event_id: "a",
    priority: "High",
    hasSLA: true,
    start: "2026-06-16 08:00:00",
    end: "2026-06-16 09:30:00",
  };
  const calendar = showCalendar([urgent], { viewMode: "day", enableEventBars: { eventBarTpl: dayBar } });
  const view = calendar.setDate(new Date(2026, 5, 16));
  await vi.waitFor(() => expect(view.rendered).toBe(true));
  // Scrolls far enough that the bar at eight o'clock is partly out of sight, where signs that hold
  // on to the visible part could be pushed onto each other.
  view.getScrollable()!.scrollTo(null, 920);
  const [timer, priority] = [...view.element.querySelectorAll(".dpxevent-colorbar i")].map((sign) =>
    sign.getBoundingClientRect(),
  );
  // The SLA sign comes first in the template, so the priority's sign must begin at or below its
  // lower edge.
  expect(priority!.top).toBeGreaterThanOrEqual(timer!.bottom);
});

it.each([
  ["day", dayBar],
  ["week", weekBar],
] as const)(
  "shows on a %s as many lines of a long subject as have room, and none of them in part",
  async (viewMode, eventBarTpl) => {
    const subject = "Load the pumps, the gauge, the hoses and the papers. ".repeat(60);
    const lengths = ["08:30:00", "09:10:00", "11:00:00"];
    // Gives bars of 30, 70 and 180 minutes on the 15th, 16th and 17th, so that one week shows
    // three heights.
    const events = lengths.map((end, day) => ({
      subject,
      start: `2026-06-${15 + day} 08:00:00`,
      end: `2026-06-${15 + day} ${end}`,
    }));
    // A day view shows one date only, so it gets just the last event, which lies on the 17th, the
    // date set below.
    const calendar = showCalendar(viewMode === "day" ? events.slice(-1) : events, {
      viewMode,
      enableEventBars: { eventBarTpl },
    });
    const view = calendar.setDate(new Date(2026, 5, 17));
    await vi.waitFor(() => expect(view.rendered).toBe(true));
    for (const bar of view.element.querySelectorAll(".event-bar")) {
      const text = document.createRange();
      text.selectNodeContents(bar.querySelector(".dpxevent-non-wo-title")!);
      const { right, bottom } = bar.getBoundingClientRect();
      // Text that runs on beyond the bar's right edge is left out, so the last rectangle kept is
      // the last line within the bar's width.
      const lines = [...text.getClientRects()].filter(({ left }) => left < right);
      const room = bottom - lines.at(-1)!.bottom;
      // Less than zero would mean that the last line is cut off at the bottom; 30 pixels or more
      // would mean that a further line had been left out although it had room.
      expect(room).toBeGreaterThanOrEqual(0);
      expect(room).toBeLessThan(30);
    }
  },
);

it.each([
  ["the customer below the order", { woName: "WO-1", account: "Dairy", location: "Kiel" }, ".dpxevent-account"],
  ["both lines of an office's own words", { techSubject: "Seal exchange\nWO-1" }, ".dpxevent-techSubject"],
])("has room for %s on a visit of a quarter of an hour, also just before the next one", async (_, words, last) => {
  const visit = (start: string, end: string) => ({
    ...words,
    start: `2026-06-16 ${start}:00`,
    end: `2026-06-16 ${end}:00`,
  });
  // The second visit starts 15 minutes after the first one ends, so the short bar can't count on
  // much free space below it. The bar measured is the first in the document.
  const calendar = showCalendar([visit("08:15", "08:30"), visit("08:45", "10:00")], {
    viewMode: "day",
    enableEventBars: { eventBarTpl: dayBar },
  });
  const view = calendar.setDate(new Date(2026, 5, 16));
  await vi.waitFor(() => expect(view.rendered).toBe(true));
  const bar = view.element.querySelector(".event-bar")!;
  const text = document.createRange();
  text.selectNodeContents(bar.querySelector(last)!);
  const [edge, line] = [bar.getBoundingClientRect(), [...text.getClientRects()].at(-1)!];
  // A line that found no room may have moved sideways instead of down, so its left edge is checked
  // as well as its bottom.
  expect(line.left).toBeLessThan(edge.right);
  expect(line.bottom).toBeLessThanOrEqual(edge.bottom);
});
