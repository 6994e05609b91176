/**
 * Days, weeks, months and a map of the technician's appointments. The parts that phones use, too, are in `#toolkit/calendar`.
 */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";
import { allIdsOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import { CalendarEventRecord } from "#toolkit/calendar/events/event-record";
import { CalendarEventsPlugin } from "#toolkit/calendar/events/events-plugin";
import { LAYOUTS } from "#toolkit/calendar/events/layouts";
import { addCalendarStyles } from "#toolkit/calendar/look";
import { defineShared } from "#toolkit/calendar/vocabulary";
import { addStyles } from "#toolkit/theme/styles";
import { DayEventLayout } from "./events/day-layout.ts";
import { MapEventLayout } from "./events/map-layout.ts";
import words from "./events/words.css?inline";
import map from "./map/map.css?inline";
import month from "./month.css?inline";

/**
 * Only the styles wait for `initialize`; the statements below the class take effect as soon as the
 * module is imported.
 */
class Module extends ModuleActivator {
  override initialize(): void {
    addCalendarStyles();
    for (const css of [month, words, map]) addStyles(css);
  }
}

// Changes the shared table in place, so whoever reads `LAYOUTS` from the toolkit gets these two
// layouts as well.
Object.assign(LAYOUTS, { DAY: DayEventLayout, MAP: MapEventLayout });
Object.assign(CalendarEventsPlugin.options, { allowEventDragAndDrop: true });
// Takes the last id that `allIdsOf` lists, so the order of that list matters.
CalendarEventRecord.firstIdOf = (eventId) => allIdsOf(eventId).at(-1)!;
const calendar = "com.tarvonel.client.ui.components.largemodern.calendar";
defineShared(calendar);
// `prepareCalendar` finds the class under this package and name and initializes it itself.
KLOR.Package(`${calendar}.impl`).Class("Module", Module);
