/** Days and months with appointments, on phones. The parts that tablets use, too, are in `#toolkit/calendar`. */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";
import { LAYOUTS } from "#toolkit/calendar/events/layouts";
import { addCalendarStyles } from "#toolkit/calendar/look";
import { defineShared } from "#toolkit/calendar/vocabulary";
import { addStyles } from "#toolkit/theme/styles";
import { define } from "#toolkit/toolkit";
import css from "./calendar.css?inline";
import { PhoneCarousel } from "./month-carousel.ts";
import { MonthStripLayout } from "./month-strips.ts";

/**
 * The styles are added when the module is initialized, whereas the definitions below take effect
 * as soon as the file is imported.
 */
class Module extends ModuleActivator {
  override initialize(): void {
    addCalendarStyles();
    addStyles(css);
  }
}

// Changes the shared table itself: whoever looks up the MONTH layout after this import gets the
// strips.
LAYOUTS.MONTH = MonthStripLayout;
const calendar = "com.tarvonel.client.ui.components.touch.calendar";
defineShared(calendar);
// From here on, a widget asked for as "calendar" is a PhoneCarousel.
define(`${calendar}.carousel.CalendarCarousel`, "calendar", PhoneCarousel);
KLOR.Package(`${calendar}.impl`).Class("Module", Module);
