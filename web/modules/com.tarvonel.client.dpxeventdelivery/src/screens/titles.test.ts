/*
 * Checks how days, weeks and months are named, together with the periods before and after them.
 * English has fixed patterns of its own, while other languages go through Intl, so both ways have
 * their tables.
 */
import { afterEach, expect, it } from "vitest";
import "#lib/framework";
import { DatetimeUtil } from "#lib/datetimeutils";
import { dayTexts, dayTitle, monthTexts, weekTexts } from "./titles.ts";

afterEach(() => DatetimeUtil.setLocale("en"));

/**
 * Without a zone the text is read as local midnight. A bare date would be read as UTC, which is
 * still the previous day west of Greenwich.
 */
const day = (text: string) => new Date(`${text}T00:00`);
const week = (first: string, last: string) => weekTexts(day(first), day(last));

// These texts are made while the table is built, before a test can change the language. January 31
// shows that a step of one month ends in February, though that has no 31st day.
it.each([
  [dayTexts(day("2015-11-03")), ["Nov 2", "Tue Nov 3, 2015", "Nov 4"]],
  [monthTexts(day("2016-01-31")), ["Dec 2015", "January 2016", "Feb 2016"]],
  [week("2015-11-01", "2015-11-07"), ["Oct 25-31", "Nov 01 - 07, 2015", "Nov 08-14"]],
  [week("2015-11-29", "2015-12-05"), ["Nov 22-28", "Nov 29 - Dec 05, 2015", "Dec 06-12"]],
  [week("2015-12-27", "2016-01-02"), ["Dec 20-26", "Dec 27, 2015 - Jan 02, 2016", "Jan 03-09"]],
])("names a period and its neighbours: %o", ({ previous, title, next }, expected) => {
  expect([previous, title, next]).toEqual(expected);
});

it.each([
  [
    "de",
    ["2. Nov.", "3. November 2015"],
    ["Okt. 2015", "November 2015"],
    ["20.–26. Dez.", "27. Dez. 2015 – 2. Jan. 2016"],
  ],
  ["en-gb", ["2 Nov", "3 November 2015"], ["Oct 2015", "November 2015"], ["20 – 26 Dec", "27 Dec 2015 – 2 Jan 2016"]],
  [
    "ko",
    ["11월 2일", "2015년 11월 3일"],
    ["2015년 10월", "2015년 11월"],
    ["12월 20일~26일", "2015년 12월 27일~2016년 1월 2일"],
  ],
])("names periods with the order, points and commas of %s", (locale, ...expected) => {
  DatetimeUtil.setLocale(locale);
  const [one, two] = [day("2015-11-03"), week("2015-12-27", "2016-01-02")];
  const texts = [dayTexts(one), monthTexts(one), two].map(({ previous, title }) => [previous, title]);
  // Intl may put thin or no-break spaces around dashes and between parts; they are made plain so
  // that the expected texts can be typed normally.
  expect(texts.map((pair) => pair.map((text) => text.replace(/\s/g, " ")))).toEqual(expected);
});

it.each([
  ["en", "Friday, Dec 4"],
  ["de", "Freitag, 4. Dez."],
  ["ja", "12月4日金曜日"],
])("names a day as it is written in %s", (locale, title) => {
  DatetimeUtil.setLocale(locale);
  expect(dayTitle(day("2015-12-04"))).toBe(title);
});
