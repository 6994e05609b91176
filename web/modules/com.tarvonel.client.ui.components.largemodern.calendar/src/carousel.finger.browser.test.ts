/*
 * Swipes through the carousel with simulated touches, by month and by day. Each swipe moves one
 * period, after which the new view must be in the middle again, ready for the next swipe. Results
 * are awaited, since the movement takes time.
 */
import { afterEach, beforeAll, expect, it, vi } from "vitest";
import { clearScreen } from "#modules/com.tarvonel.client.ui.components.modern/src/testing/page";
import { swipe } from "#toolkit/testing/pointers";
import { prepareCalendar, showCalendar } from "./testing/calendar.ts";

beforeAll(prepareCalendar);
afterEach(clearScreen);

it("swipes from month to month, each with its events, and holds still while one is dragged", async () => {
  const mondays = ["15", "22", "29"].map((day) => ({
    start: `2026-06-${day} 08:00:00`,
    end: `2026-06-${day} 09:00:00`,
    title: `Monday ${day}`,
  }));
  const calendar = showCalendar(mondays, { viewMode: "month" });
  calendar.setDate(new Date(2026, 4, 16));
  // Asks the browser which view lies under a point near the top left corner, so a view that is
  // current but not visible doesn't pass. Gives its month from zero, the index of the current
  // view, and the number of events drawn.
  const shown = () => {
    const { x, y } = calendar.element.getBoundingClientRect();
    const view = calendar.views.find(({ element }) => element.contains(document.elementFromPoint(x + 9, y + 99)));
    return [
      view?.currentDate.getMonth(),
      calendar.views.indexOf(calendar.view),
      view?.element.querySelectorAll("[eventID]").length,
    ];
  };
  await vi.waitFor(() => expect(calendar.view.rendered).toBe(true));
  await swipe(calendar.element, -600);
  await vi.waitFor(() => expect(shown()).toEqual([5, 1, 3]));
  calendar.eventDragEnabled = true;
  await swipe(calendar.element, -600);
  // The swipe must have no effect while an event is being dragged.
  expect(shown()).toEqual([5, 1, 3]);
  calendar.eventDragEnabled = false;
  await swipe(calendar.element, -600);
  // July's first row begins on 28 June, so Monday the 29th appears there too. August's begins on
  // 26 July and shows none.
  await vi.waitFor(() => expect(shown()).toEqual([6, 1, 1]));
  await swipe(calendar.element, -600);
  await vi.waitFor(() => expect(shown()).toEqual([7, 1, 0]));
  await swipe(calendar.element, 600);
  await vi.waitFor(() => expect(shown()).toEqual([6, 1, 1]));
});

it("swipes over hours, which scroll up and down", async () => {
  const calendar = showCalendar([], { viewMode: "day" });
  calendar.setDate(new Date(2026, 5, 16));
  await vi.waitFor(() => expect(calendar.view.rendered).toBe(true));
  // Puts the hours in the middle of their scroll range, so that they could move either way; the
  // sideways swipe must still reach the carousel.
  calendar.view.getScrollable()!.scrollTo(null, 775);
  await swipe(calendar.element, -600);
  await vi.waitFor(() => expect(calendar.getCurrentDate().getDate()).toBe(17));
});
