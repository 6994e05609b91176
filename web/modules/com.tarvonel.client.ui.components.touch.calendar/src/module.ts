/** Days and months with appointments, on phones. */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";
import { wearCalendar } from "#toolkit/calendar/look";
import { speakAs } from "#toolkit/calendar/vocabulary";
import { wear } from "#toolkit/theme/wear";
import css from "./calendar.css?inline";
import "./month-picker.ts";

class Module extends ModuleActivator {
  override initialize(): void {
    wearCalendar();
    wear(css);
  }
}

const calendar = "com.tarvonel.client.ui.components.touch.calendar";
speakAs(calendar);
KLOR.Package(`${calendar}.impl`).Class("Module", Module);
