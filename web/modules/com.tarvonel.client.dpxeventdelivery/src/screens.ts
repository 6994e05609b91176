/** What the calendar's screens of tablets and phones have in common. */

export * from "./screens/calendar-data.ts";
export * from "./screens/calendar-view.ts";
export * from "./screens/time-marker.ts";
export * from "./screens/titles.ts";
