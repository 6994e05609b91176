/*
 * Runs the marker on a real calendar with fake time, to see that its chain of timers ends with the
 * calendar and keeps a sensible pace.
 */
import { afterEach, beforeAll, expect, it, vi } from "vitest";
import { KLOR } from "#lib/utils";
import {
  prepareCalendar,
  showCalendar,
} from "#modules/com.tarvonel.client.ui.components.largemodern.calendar/src/testing/calendar";
import { TimeMarker } from "./time-marker.ts";

beforeAll(prepareCalendar);
afterEach(() => vi.useRealTimers());

it("moves no longer when its calendar is gone, which would stay in memory with all its appointments", async () => {
  const calendar = showCalendar([], { viewMode: "day" });
  await vi.waitFor(() => expect(calendar.view.rendered).toBe(true));
  vi.useFakeTimers();
  new TimeMarker(calendar, 1).show();
  vi.advanceTimersByTime(60_000);
  expect(vi.getTimerCount()).toBe(1);
  calendar.destroy();
  // The timer that is still pending fires once more; show then finds the calendar destroyed and
  // returns before it sets another.
  vi.advanceTimersByTime(60_000);
  expect(vi.getTimerCount()).toBe(0);
});

// Neither value can serve as a delay: -60 falls back to 450 ms, and 1e8 seconds are cut to 2 ** 31
// - 1 ms. Within 400 ms only the first call of show may therefore look at the view.
it.each([-60, 1e8])("rests between its moves also when the configuration says %s seconds", async (seconds) => {
  KLOR.getClient().addApplicationParameter("klor-dpxevent-marker-timeout", seconds);
  const calendar = showCalendar([], { viewMode: "day" });
  await vi.waitFor(() => expect(calendar.view.rendered).toBe(true));
  vi.useFakeTimers();
  const move = vi.spyOn(calendar.view, "isDateInView");
  const marker = new TimeMarker(calendar, 1);
  marker.show();
  vi.advanceTimersByTime(400);
  expect(move).toHaveBeenCalledOnce();
  marker.stop();
});
