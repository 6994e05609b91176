/*
 * Builds test calendars from plain lists of events and puts them on the page, with defaults that
 * the caller's settings override.
 */
import type { CalendarCarousel, CalendarCarouselOptions } from "../calendar/carousel.ts";
import type { CalendarEvent } from "../calendar/events/event-record.ts";
import { Store } from "../toolkit.ts";
import { show } from "./page.ts";

export function storeOf(events: CalendarEvent[]): Store {
  return Store.create({ model: "Event", data: events as unknown as Record<string, unknown>[] });
}

/** A calendar as large as the screen. */
export function showCalendar(events: CalendarEvent[], settings: CalendarCarouselOptions): CalendarCarousel {
  // The view settings are merged after the spread: a caller's own viewConfig would otherwise drop
  // the event store.
  return show("calendar", {
    width: "100%",
    height: "100%",
    enableEventBars: true,
    ...settings,
    viewConfig: { eventStore: storeOf(events), ...settings.viewConfig },
  });
}
