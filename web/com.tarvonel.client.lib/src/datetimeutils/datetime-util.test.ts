/*
 * Checks DatetimeUtil through its public static methods: conversion between server time in UTC and
 * the user's time, day macros, arithmetic, and texts in many locales. The class keeps zone, locale
 * and formats in static fields, so what one test sets is still there for the next. The hook before
 * each test therefore fixes the clock and sets these again.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { DatetimeUtil } from "#lib/datetimeutils";

beforeEach(() => {
  // Half an hour before midnight in UTC, so a zone east of it is already on the next day: in
  // Berlin it is 00:30 on 23 December.
  vi.useFakeTimers({ now: new Date("2026-12-22T23:30:00Z") });
  // This also clears the zone's name; with a name left over, convertToTimezone would ignore the
  // offsets that tests pass to it.
  DatetimeUtil.setTimezoneOffset(0);
  DatetimeUtil.setLocale("en-US");
  DatetimeUtil.setDateFormat("MM/DD/YYYY");
  DatetimeUtil.setTimeFormat("h:mm A");
});

afterEach(() => void vi.useRealTimers());

describe("the user's time", () => {
  // Los Angeles is 7 hours behind UTC in summer and 8 in winter. In autumn 07:00 becomes 00:00
  // (minus 7) and 10:00 becomes 02:00 (minus 8); in spring 10:00 UTC is the very moment at which
  // 02:00 turns into 03:00.
  it.each([
    ["before the autumn change", "2015-11-01 07:00:00", "2015-11-01 00:00:00"],
    ["after the autumn change", "2015-11-01 10:00:00", "2015-11-01 02:00:00"],
    ["before the spring change", "2015-03-08 08:00:00", "2015-03-08 00:00:00"],
    ["after the spring change", "2015-03-08 10:00:00", "2015-03-08 03:00:00"],
  ])("follows the zone's clock %s, there and back", (_when, server, user) => {
    DatetimeUtil.setTimezone("America/Los_Angeles");
    expect(DatetimeUtil.convertToTimezone(server)).toBe(user);
    expect(DatetimeUtil.convertToTimezone(user, null, true)).toBe(server);
  });

  it.each(["America/Los_Angeles", "Europe/Berlin", "Australia/Lord_Howe"])("loses no hour of a year in %s", (zone) => {
    DatetimeUtil.setTimezone(zone);
    // Steps of half an hour are needed because the clock on Lord Howe moves by only 30 minutes.
    // Date.UTC carries the growing minutes over into hours, days and months.
    const halfHours = Array.from({ length: 365 * 48 }, (_, index) => Date.UTC(2026, 0, 1, 0, index * 30));
    const shown = halfHours.map((time) => DatetimeUtil.convertToTimezone(new Date(time).toISOString()));
    // Compares shown times, not moments, because two moments can show the same time. In Berlin
    // 00:30 and 01:30 UTC on 25 October both show 02:30; the way back gives 00:30, which shows
    // 02:30 again.
    const again = shown.map((user) => {
      return DatetimeUtil.convertToTimezone(DatetimeUtil.convertToTimezone(user, null, true));
    });
    expect(again).toEqual(shown);
  });

  // A skipped time is read with the offset from before the change: 02:30 plus 8 hours is 10:30
  // UTC, which the clock in Los Angeles shows as 03:30.
  it("goes on as before in the hour that the clock skips", () => {
    DatetimeUtil.setTimezone("America/Los_Angeles");
    expect(DatetimeUtil.convertToTimezone("2015-03-08 02:30:00", null, true)).toBe("2015-03-08 10:30:00");
    DatetimeUtil.setTimezone("Europe/Berlin");
    expect(DatetimeUtil.convertToTimezone("2026-03-29 02:30:00", null, true)).toBe("2026-03-29 01:30:00");
  });

  // The first pass still has the summer offset: 01:30 in Los Angeles plus 7 hours is 08:30, not
  // 09:30. Lord Howe repeats just half an hour, and 01:45 minus 11 hours falls on the day before.
  it.each([
    ["America/Los_Angeles", "2026-11-01 01:30:00", "2026-11-01 08:30:00"],
    ["Europe/Berlin", "2026-10-25 02:30:00", "2026-10-25 00:30:00"],
    ["Australia/Lord_Howe", "2026-04-05 01:45:00", "2026-04-04 14:45:00"],
  ])("is the first of two in the hour that the clock repeats in %s", (zone, user, server) => {
    DatetimeUtil.setTimezone(zone);
    expect(DatetimeUtil.convertToTimezone(user, null, true)).toBe(server);
  });

  it("keeps to a fixed offset where no zone is named", () => {
    DatetimeUtil.setTimezoneOffset("+05:30");
    expect(DatetimeUtil.convertToTimezone("2015-03-08 20:00:00")).toBe("2015-03-09 01:30:00");
    expect(DatetimeUtil.convertToTimezone("2015-03-08 08:00:00", "-07:30")).toBe("2015-03-08 00:30:00");
    expect(DatetimeUtil.convertToTimezone("2015-03-08 00:30:00", "-07:30", true)).toBe("2015-03-08 08:00:00");
    // Zero counts as a given offset. If it were taken for a missing one, the +05:30 set above
    // would apply and the result would be 13:30.
    expect(DatetimeUtil.convertToTimezone("2015-03-08 08:00:00", 0)).toBe("2015-03-08 08:00:00");
  });

  it("decides which day is today", () => {
    DatetimeUtil.setTimezone("Europe/Berlin");
    expect(DatetimeUtil.macroDrivenDatetime("TODAY", "YYYY-MM-DD", "HH:mm:ss")).toBe("2026-12-23 00:00:00");
    expect(DatetimeUtil.macroDrivenDatetime("yesterday", "YYYY-MM-DD", "HH:mm:ss", "date")).toBe("2026-12-22");
    // Without a display mode the sample's length decides: these 10 characters mean a date alone,
    // while the 19 characters in the next case ask for a time too.
    expect(DatetimeUtil.macroDrivenDatetime("Tomorrow", "YYYY-MM-DD", null, null, "2014-01-01")).toBe("2026-12-24");
    expect(DatetimeUtil.macroDrivenDatetime("Now", "YYYY-MM-DD", "HH:mm", null, "2014-01-01 00:00:00")).toBe(
      "2026-12-22 23:30",
    );
  });
});

// The sign applies to the minutes as well: -07:30 is -(7 * 60 + 30) = -450. Text that is no offset
// counts as 0.
it.each([
  ["-07:30", -450],
  ["07:30", 450],
  ["+00:00", 0],
  ["nowhere", 0],
])("reads the offset %s as %i minutes", (text, minutes) => {
  expect(DatetimeUtil.parseOffsetString(text)).toBe(minutes);
});

// Months follow the calendar, and days are counted: 366 days from 14 March 2014 end one day past
// the same date in 2015. An unknown unit leaves the time as it was.
it.each([
  [2, "years", "2016-03-14 01:01:01"],
  [13, "months", "2015-04-14 01:01:01"],
  [366, "days", "2015-03-15 01:01:01"],
  [-2, "hours", "2014-03-13 23:01:01"],
  [-2, "seconds", "2014-03-14 01:00:59"],
  [2, "xxxx", "2014-03-14 01:01:01"],
])("moves a time by %i %s", (amount, unit, moved) => {
  expect(DatetimeUtil.manipulateDatetime("2014-03-14 01:01:01", unit, amount)).toBe(moved);
});

// Days and minutes out of range are refused, not carried over, so 30 February doesn't become 2
// March.
it.each(["NaN-NaN-NaN 00:00:00", "NaN-Foo 00:00", "Hello World", "2026-02-30", "2026-13-01", "2026-12-22 10:75", ""])(
  'leaves "%s" alone, which is no time',
  (text) => {
    expect(DatetimeUtil.manipulateDatetime(text, "days", 1)).toBe(text);
    expect(DatetimeUtil.getDurationBetween(text, "2014-03-14 01:01:01").isValid()).toBe(false);
  },
);

// The text comes from the length alone, not from the calendar: 30 days are written as one month,
// and 71 days as two months and 11 days.
it.each([
  ["2014-03-14 15:30:01", 149, "PT2H29M"],
  ["2014-03-20 15:30:01", 8789, "P6DT2H29M"],
  ["2014-04-13 15:30:01", 43349, "P1MT2H29M"],
  ["2014-05-24 15:30:01", 102389, "P2M11DT2H29M"],
])("measures the time until %s", (end, minutes, text) => {
  const duration = DatetimeUtil.getDurationBetween("2014-03-14 13:01:01", end);
  expect([duration.asMinutes(), String(duration)]).toEqual([minutes, text]);
});

describe("texts for people", () => {
  it("call near days by their names", () => {
    expect(DatetimeUtil.humanizeRelativeDate("2026-12-22 14:30:00", 1)).toBe("Today, 2:30 PM");
    expect(DatetimeUtil.humanizeRelativeDate("2026-12-21 00:00:01", 1)).toBe("Yesterday, 12:00 AM");
    // Exactly one full day before today's midnight reaches the timespan of 1, so the plain format
    // is used; one second later it is still "Yesterday".
    expect(DatetimeUtil.humanizeRelativeDate("2026-12-21 00:00:00", 1)).toBe("12/21/2026 12:00 AM");
    expect(DatetimeUtil.humanizeRelativeDate("2026-12-18 08:00:00")).toBe("Friday, 8:00 AM");
    // Less than seven full days before today's midnight, but a Tuesday like today, so the weekday
    // would be ambiguous and the date is written instead.
    expect(DatetimeUtil.humanizeRelativeDate("2026-12-15 08:00:00")).toBe("12/15/2026");
    expect(() => DatetimeUtil.humanizeRelativeDate("2026-12-18 08:00:00", 8)).toThrow("timespan");
  });

  it("are written and read in the user's own words", () => {
    DatetimeUtil.setLocale("de-AT");
    // Each later setLocale applies these words again, also the one before each test, so tests that
    // expect "AM" or "PM" have to run before this one.
    DatetimeUtil.setAmPmText("vorm.", "nachm.");
    expect(DatetimeUtil.getFormattedDatetime("2026-12-22 14:30:00", "dddd, D. MMMM, h:mm a")).toBe(
      "Dienstag, 22. Dezember, 2:30 nachm.",
    );
    expect(DatetimeUtil.getFormattedDatetime(DatetimeUtil.parseDate("12/22/2026 2:30 NACHM."), "HH:mm")).toBe("14:30");
  });

  it("are written in a language that only the web view knows", () => {
    DatetimeUtil.setLocale("pl-PL");
    const shown = ["dddd, LL", "MMMM YYYY"].map((format) => DatetimeUtil.getFormattedDatetime("2026-12-22", format));
    // Polish needs two forms of the month: "grudnia" beside a day, "grudzień" when it stands
    // alone.
    expect(shown).toEqual(["wtorek, 22 grudnia 2026", "grudzień 2026"]);
    DatetimeUtil.setLocale("fi");
    expect(DatetimeUtil.getFormattedDatetime("2026-12-22", "D MMM, D. MMMM")).toBe("22 joulu, 22. joulukuuta");
    DatetimeUtil.setLocale("pl-PL");
    // An unknown name changes nothing, so the locale chosen just before remains.
    DatetimeUtil.setLocale("xx-YY");
    expect(DatetimeUtil.getLocale()).toBe("pl");
  });

  it.each(["ar-SA", "he", "th"])("tell the days of the week apart in a calendar in %s", (locale) => {
    DatetimeUtil.setLocale(locale);
    // The index completes the dates 2026-12-20 to 2026-12-26, seven days in a row, so a set of
    // fewer than seven names would mean that two days look alike.
    const days = Array.from({ length: 7 }, (_, day) => DatetimeUtil.getFormattedDatetime(`2026-12-2${day}`, "dd"));
    expect(new Set(days).size).toBe(7);
  });

  it("follow the patterns of the device", () => {
    // Quoted text such as 'de' moves into square brackets, where dayjs leaves it alone. The era
    // letter and right-to-left marks in the cases below are dropped.
    expect(DatetimeUtil.convertFormatToJSFormat("/EEEE, d 'de' MMMM yyyy h:mm a")).toBe(
      "/dddd, D [de] MMMM YYYY h:mm A",
    );
    expect(DatetimeUtil.convertFormatToJSFormat("M/d/yy")).toBe("M/D/YY");
    expect(DatetimeUtil.convertFormatToJSFormat("cccc d MMMM G y")).toBe("dddd D MMMM YYYY");
    expect(DatetimeUtil.convertFormatToJSFormat("d\u200f/M\u200f/yyyy")).toBe("D/M/YYYY");
  });
});

it.each([
  ["en-AU", "en"],
  ["en_GB", "en-gb"],
  ["zh-Hant-TW", "zh-tw"],
  ["zh", "zh-cn"],
  ["tlh", "en"],
])("serves the locale %s with the texts of %s", (name, locale) => {
  DatetimeUtil.setLocale(name);
  expect(DatetimeUtil.getLocale()).toBe(locale);
});

it("tells hours to 12 from hours to 24", () => {
  // The bracketed h is literal text and must not count as an hour to 12. The method is passed
  // without its class, so it can't rely on "this".
  expect(["h:mm A", "HH [h] mm"].map(DatetimeUtil.isFormat24HourTime)).toEqual([12, 24]);
});

it("writes what is no date as nothing, and what has no format in the user's own", () => {
  expect(DatetimeUtil.getFormattedDatetime(null)).toBe("");
  DatetimeUtil.setTimeFormat("HH:mm");
  // An empty format is ignored, so the formats set before stay in force.
  for (const setFormat of [DatetimeUtil.setDateFormat, DatetimeUtil.setTimeFormat]) setFormat("");
  expect(DatetimeUtil.getFormattedDatetime("2026-12-22 14:30:00", null)).toBe("12/22/2026 14:30");
  expect(DatetimeUtil.parseDateOnly("2026-12-22", null).getDate()).toBe(22);
});

it.each([
  ["1/5/2026", "MM/DD/YYYY"],
  ["01/5/2026", "MM/DD/YYYY"],
  ["01/05/2026", "M/D/YYYY"],
  ["5. Januar 2026", "DD. MMMM YYYY"],
])("reads the day %s, whatever zeros %s has", (text, format) => {
  DatetimeUtil.setLocale("de");
  expect(DatetimeUtil.parseDateOnly(text, format)).toEqual(new Date(2026, 0, 5));
  // Month 13 gives an invalid date, not one in the following year.
  expect(DatetimeUtil.isValidDate(DatetimeUtil.parseDateOnly("13/32/2026", "MM/DD/YYYY"))).toBe(false);
});

it("gives a date-only value back as it was, on every device", () => {
  const date = DatetimeUtil.parseDateOnly("2026-3-9");
  expect([date.getDate(), date.getHours()]).toEqual([9, 0]);
  // Both directions use the device's clock, so its zone cancels out and the day can't shift.
  expect(DatetimeUtil.getFormattedDatetime(date, DatetimeUtil.getSaveFormat("dateOnly"))).toBe("2026-03-09");
});

it("takes texts without a zone as server time where a point in time is asked for", () => {
  // The number is 22:12 UTC in milliseconds. The text below states its own zone, so one hour is
  // taken off 10:10.
  expect(DatetimeUtil.parseGMTDate("2010-02-01 22:12:00").getTime()).toBe(1265062320000);
  expect(DatetimeUtil.getFormattedUTCDatetime("2012-02-20T10:10:00.000+01:00", "YYYY-MM-DD HH:mm:ss")).toBe(
    "2012-02-20 09:10:00",
  );
});
