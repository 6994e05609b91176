/*
 * Checks that the marker of the present time leaves the appointments of a day calendar at their
 * width just after midnight. The clock is set first, then the bar must have its width before the
 * marker is shown, so that a later change can only come from the marker.
 */
import { afterEach, beforeAll, expect, it, vi } from "vitest";
import { TimeMarker } from "#modules/com.tarvonel.client.dpxeventdelivery/src/screens/time-marker";
import { clearScreen, show } from "#modules/com.tarvonel.client.ui.components.touch/src/testing/page";
import type { CalendarCarousel } from "#toolkit/calendar/carousel";
import { Store } from "#toolkit/toolkit";
import { prepareCalendar } from "./testing/calendar.ts";

beforeAll(prepareCalendar);
afterEach(() => {
  vi.useRealTimers();
  clearScreen();
});

it("shows the day's appointments also while the present time stands at midnight", async () => {
  // Only Date is replaced; timers run on, which vi.waitFor needs. Month 5 is June, the day of the
  // appointment.
  vi.useFakeTimers({ toFake: ["Date"], now: new Date(2026, 5, 15, 0, 10) });
  const data = [{ title: "Repair", start: "2026-06-15 09:00:00", end: "2026-06-15 10:00:00" }];
  const calendar = show("calendar", {
    width: "100%",
    height: "100%",
    viewMode: "day",
    enableEventBars: true,
    viewConfig: { eventStore: Store.create({ model: "Event", data }) },
  }) as CalendarCarousel;
  const bar = () => calendar.view.element.querySelector(".event-bar")!;
  await vi.waitFor(() => expect(bar().clientWidth).toBeGreaterThan(200));
  const marker = new TimeMarker(calendar, 1);
  marker.show();
  expect(bar().clientWidth).toBeGreaterThan(200);
  marker.stop();
});
