/** The common parts of the calendar's screens on tablets and phones. */

export * from "./screens/calendar-data.ts";
export * from "./screens/calendar-view.ts";
export * from "./screens/spoken-events.ts";
export * from "./screens/time-marker.ts";
export * from "./screens/titles.ts";
