export * from "#toolkit/touch/form";
export * from "./form/autocomplete-field.ts";
export * from "./form/calendar.ts";
export * from "./form/date-time-picker.ts";
