/*
 * Passes on the shared form fields and the autocomplete field, and registers the two shared
 * calendar classes by name as a side effect of being loaded.
 */
import { KLORCalendarPanel } from "#toolkit/shared/form/calendar";
import { KLORDateTimePicker } from "#toolkit/shared/form/calendar-picker";
import { define } from "#toolkit/toolkit";

export * from "#toolkit/shared/form";
export * from "./form/autocomplete-field.ts";
export { KLORCalendarPanel, KLORDateTimePicker };

const PACKAGE = "com.tarvonel.client.ui.components.modern.controls.form";
define(`${PACKAGE}.KLORCalendarPanel`, "klor.field.calendar", KLORCalendarPanel);
define(`${PACKAGE}.KLORDateTimePicker`, "klor.datetimepicker", KLORDateTimePicker);
