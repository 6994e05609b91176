/*
 * Gives the calendar's classes their names, which all begin with the module passed in. The names
 * are set when defineShared is called, not on import, so the call has to come before a class is
 * looked up by name. Layouts are taken from LAYOUTS, so one that is added there is registered
 * without a change here.
 */
import { define } from "#toolkit/toolkit";
import { CalendarCarousel } from "./carousel.ts";
import { EventBarRecord } from "./events/event-bar-record.ts";
import { MonthEventDots } from "./events/event-dots.ts";
import { EventLayoutBase } from "./events/event-layout.ts";
import { CalendarEventRecord } from "./events/event-record.ts";
import { CalendarEventsPlugin } from "./events/events-plugin.ts";
import { LAYOUTS } from "./events/layouts.ts";
import { CalendarCellRecord } from "./view/cell.ts";
import { CalendarGridView } from "./view.ts";

/** Registers the calendar's classes under the name of the module that the page loads. */
export function defineShared(module: string): void {
  define(`${module}.carousel.CalendarCarousel`, "calendar", CalendarCarousel);
  define(`${module}.view.CalendarGridView`, undefined, CalendarGridView);
  define(`${module}.view.CalendarCellRecord`, "CalendarCellRecord", CalendarCellRecord);
  define(`${module}.events.model.CalendarEventRecord`, "Event", CalendarEventRecord);
  define(`${module}.events.EventBarRecord`, undefined, EventBarRecord);
  define(`${module}.events.CalendarEventsPlugin`, undefined, CalendarEventsPlugin);
  define(`${module}.events.simple.MonthEventDots`, undefined, MonthEventDots);
  define(`${module}.events.base.EventLayoutBase`, undefined, EventLayoutBase);
  for (const [mode, layout] of Object.entries(LAYOUTS)) {
    // The key "MONTH" becomes "Month", and the full name ends in ".events.month.MonthEventLayout".
    const name = mode.charAt(0) + mode.slice(1).toLowerCase();
    define(`${module}.events.${mode.toLowerCase()}.${name}EventLayout`, undefined, layout);
  }
}
