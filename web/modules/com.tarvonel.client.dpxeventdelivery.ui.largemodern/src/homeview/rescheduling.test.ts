/*
 * Runs moveOnClock on one-hour events in Berlin's time zone, on a plain day and around both clock
 * changes of 2026.
 */
import { beforeAll, expect, it } from "vitest";
import "#lib/framework";
import { DatetimeUtil } from "#lib/datetimeutils";
import { moveOnClock } from "./rescheduling.ts";

beforeAll(() => DatetimeUtil.setTimezone("Europe/Berlin"));

// Starts and results are in server time, minutes are on the user's clock. On 29 March, 00:00 is
// 01:00 in Berlin; 240 minutes later that clock shows 05:00, which is 03:00 for the server.
it.each([
  ["an ordinary day", "2026-06-16 07:00", 90, "2026-06-16 08:30"],
  ["the day on which an hour is missing, from 01:00 to 05:00", "2026-03-29 00:00", 240, "2026-03-29 03:00"],
  ["the missing hour itself, which is the one after", "2026-03-29 00:00", 90, "2026-03-29 01:30"],
  ["the day on which an hour comes twice, from 05:00 to 01:00", "2026-10-25 04:00", -240, "2026-10-24 23:00"],
  ["the second of two equal hours, a little later", "2026-10-25 01:10", 20, "2026-10-25 01:30"],
])("moves an event where it was dropped: %s", (_day, start, minutes, moved) => {
  const end = DatetimeUtil.manipulateDatetime(`${start}:00`, "hours", 1);
  expect(moveOnClock({ orignalStartDate: `${start}:00`, orignalEndDate: end }, minutes)).toEqual({
    orignalStartDate: `${moved}:00`,
    orignalEndDate: DatetimeUtil.manipulateDatetime(`${moved}:00`, "hours", 1),
  });
});
