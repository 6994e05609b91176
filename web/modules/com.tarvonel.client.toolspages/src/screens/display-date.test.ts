/*
 * Checks displayDate against a fixed now, 23:30 on 6 March in Los Angeles, so that a time 37
 * minutes later already counts as tomorrow.
 */
import { expect, it } from "vitest";
import "#lib/framework";
import { DatetimeUtil } from "#lib/datetimeutils";
import { displayDate } from "./display-date.ts";

it.each([
  ["2026-03-06T22:05Z", "Today 2:05 PM"],
  ["2026-03-07T08:07Z", "Tomorrow 12:07 AM"],
  ["2026-03-05T20:00Z", "Yesterday 12:00 PM"],
  ["2026-03-09T16:30Z", "3/9 at 9:30 AM"],
])("says by the technician's clock when a sync is due: %s", (date, text) => {
  DatetimeUtil.setTimezone("America/Los_Angeles");
  expect(displayDate(new Date(date), new Date("2026-03-07T07:30Z"))).toBe(text);
});
