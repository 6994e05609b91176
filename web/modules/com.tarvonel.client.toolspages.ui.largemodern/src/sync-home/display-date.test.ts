import { expect, it } from "vitest";
import "#lib/framework";
import { displayDate } from "./display-date.ts";

it.each([
  ["2026-03-06T14:05", "Today 2:05 PM"],
  ["2026-03-07T00:07", "Tomorrow 12:07 AM"],
  ["2026-03-05T12:00", "Yesterday 12:00 PM"],
  ["2026-03-09T09:30", "3/9 at 9:30 AM"],
])("says when a sync is due: %s", (date, text) => {
  expect(displayDate(new Date(date), new Date("2026-03-06T23:30"))).toBe(text);
});
