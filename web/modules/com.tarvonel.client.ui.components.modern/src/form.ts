import { define } from "#toolkit/toolkit";
import { KLORCalendarPanel } from "#toolkit/touch/form/calendar";
import { KLORDateTimePicker } from "#toolkit/touch/form/calendar-picker";

export * from "#toolkit/touch/form";
export * from "./form/autocomplete-field.ts";
export { KLORCalendarPanel, KLORDateTimePicker };

const PACKAGE = "com.tarvonel.client.ui.components.modern.controls.form";
define(`${PACKAGE}.KLORCalendarPanel`, "klor.field.calendar", KLORCalendarPanel);
define(`${PACKAGE}.KLORDateTimePicker`, "klor.datetimepicker", KLORDateTimePicker);
