/** Days and months with appointments, on phones. What tablets have in common with this stands in `#toolkit/calendar`. */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";
import { LAYOUTS } from "#toolkit/calendar/events/layouts";
import { wearCalendar } from "#toolkit/calendar/look";
import { speakAs } from "#toolkit/calendar/vocabulary";
import { wear } from "#toolkit/theme/wear";
import { define } from "#toolkit/toolkit";
import css from "./calendar.css?inline";
import { PhoneCarousel } from "./month-carousel.ts";
import { MonthStripLayout } from "./month-strips.ts";

class Module extends ModuleActivator {
  override initialize(): void {
    wearCalendar();
    wear(css);
  }
}

LAYOUTS.MONTH = MonthStripLayout;
const calendar = "com.tarvonel.client.ui.components.touch.calendar";
speakAs(calendar);
define(`${calendar}.carousel.CalendarCarousel`, "calendar", PhoneCarousel);
KLOR.Package(`${calendar}.impl`).Class("Module", Module);
