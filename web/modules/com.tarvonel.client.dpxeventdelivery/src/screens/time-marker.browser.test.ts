import { afterEach, beforeAll, expect, it, vi } from "vitest";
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
  vi.advanceTimersByTime(60_000);
  expect(vi.getTimerCount()).toBe(0);
});
