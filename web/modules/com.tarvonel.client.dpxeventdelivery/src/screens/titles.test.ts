import { afterEach, expect, it } from "vitest";
import "#lib/framework";
import { DatetimeUtil } from "#lib/datetimeutils";
import { dayTexts, dayTitle, monthTexts, weekTexts } from "./titles.ts";

afterEach(() => DatetimeUtil.setLocale("en"));

const day = (text: string) => new Date(`${text}T00:00`);
const week = (first: string, last: string) => weekTexts(day(first), day(last));

it.each([
  [dayTexts(day("2015-11-03")), ["Nov 2", "Tue Nov 3, 2015", "Nov 4"]],
  [monthTexts(day("2016-01-31")), ["Dec 2015", "January 2016", "Feb 2016"]],
  [week("2015-11-01", "2015-11-07"), ["Oct 25-31", "Nov 01 - 07, 2015", "Nov 08-14"]],
  [week("2015-11-29", "2015-12-05"), ["Nov 22-28", "Nov 29 - Dec 05, 2015", "Dec 06-12"]],
  [week("2015-12-27", "2016-01-02"), ["Dec 20-26", "Dec 27, 2015 - Jan 02, 2016", "Jan 03-09"]],
])("names a period and its neighbours: %o", ({ previous, title, next }, expected) => {
  expect([previous, title, next]).toEqual(expected);
});

it("puts days before months for everybody else", () => {
  DatetimeUtil.setLocale("en-gb");
  const texts = [dayTexts(day("2015-11-03")), week("2015-11-22", "2015-11-28"), week("2015-12-27", "2016-01-02")];
  expect(texts.map(({ previous, title }) => [previous, title])).toEqual([
    ["2 Nov", "3 November 2015"],
    ["15-21 Nov", "22 - 28 Nov, 2015"],
    ["20-26 Dec", "27 Dec, 2015 - 02 Jan, 2016"],
  ]);
});

it.each([
  ["en", "Friday, Dec 4"],
  ["de", "Freitag, 4. Dez."],
  ["ja", "12月4日金曜日"],
])("names a day as it is written in %s", (locale, title) => {
  DatetimeUtil.setLocale(locale);
  expect(dayTitle(day("2015-12-04"))).toBe(title);
});
