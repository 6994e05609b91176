/*
 * Checks that "THIS_WEEK" follows the locale, with the clock on Sunday, 27 December 2026: that day
 * begins the American week, ends one that starts on Monday, and is the second day in Egypt.
 */
import { afterEach, expect, it, vi } from "vitest";
import { DatetimeUtil } from "#lib/datetimeutils";
import { daysMeantBy } from "./days.ts";

afterEach(() => void vi.useRealTimers());

it.each([
  ["en-US", "2026-12-27", "2027-01-02"],
  ["en_AU", "2026-12-21", "2026-12-27"],
  ["pl-PL", "2026-12-21", "2026-12-27"],
  ["ar-EG", "2026-12-26", "2027-01-01"],
  ["de_CH_#Latn", "2026-12-21", "2026-12-27"],
])("takes for this week what it is on a Sunday in %s", (locale, first, last) => {
  vi.useFakeTimers({ now: new Date("2026-12-27T12:00:00Z") });
  DatetimeUtil.setLocale(locale);
  expect(daysMeantBy("THIS_WEEK")).toMatchObject({ first, last });
});
