import "../module.ts";
import { KLOR } from "#lib/utils";
import { prepareWidgets, show } from "#modules/com.tarvonel.client.ui.components.modern/src/testing/page";
import type { CalendarCarousel, CalendarCarouselOptions } from "#toolkit/calendar/carousel";
import type { CalendarEvent } from "#toolkit/calendar/events/event-record";
import { Store } from "#toolkit/toolkit";

export function prepareCalendar(): void {
  if (KLOR.getCreateHelper("klor.button")) return;
  prepareWidgets();
  const { Module } = KLOR.Package("com.tarvonel.client.ui.components.largemodern.calendar.impl") as unknown as {
    Module: new () => { initialize(): void };
  };
  new Module().initialize();
}

export function storeOf(events: CalendarEvent[]): Store {
  return Store.create({ model: "Event", data: events as unknown as Record<string, unknown>[] });
}

/** A calendar as large as the screen. */
export function showCalendar(events: CalendarEvent[], settings: CalendarCarouselOptions): CalendarCarousel {
  return show("calendar", {
    width: "100%",
    height: "100%",
    enableEventBars: true,
    ...settings,
    viewConfig: { eventStore: storeOf(events), ...settings.viewConfig },
  });
}
