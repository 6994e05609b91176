/*
 * Checks that DatetimeUtil can read times in the forms that users see and type. The first table
 * turns device patterns into formats, writes one time with them and reads the text back. The
 * second gives loosely typed input to readTyped, where an empty result means that the text was
 * refused.
 */
import { expect, it } from "vitest";
import { DatetimeUtil } from "#lib/datetimeutils";

// Half past noon is the delicate case on a 12-hour clock: 12 PM must stay 12 and not become 24.
// Chinese even has its own word for noon.
it.each([
  ["en-US", "M/d/yy", "h:mm a", "1/5/26 12:30 PM"],
  ["fi", "d MMM yyyy", "H:mm", "5 tammi 2026 12:30"],
  ["fi", "d MMM yyyy", "h:mm a", "5 tammi 2026 12:30 PM"],
  ["fr_CA", "d MMMM y", "HH 'h' mm", "5 janvier 2026 12 h 30"],
  ["zh-Hans-CN", "y年M月d日", "ah:mm", "2026年1月5日 中午12:30"],
  ["ko", "yy. M. d.", "a h:mm", "26. 1. 5. 오후 12:30"],
])("reads a time in %s, by %s %s, as it is written", (locale, datePattern, timePattern, text) => {
  DatetimeUtil.setLocale(locale);
  DatetimeUtil.setDateFormat(DatetimeUtil.convertFormatToJSFormat(datePattern));
  DatetimeUtil.setTimeFormat(DatetimeUtil.convertFormatToJSFormat(timePattern));
  expect(DatetimeUtil.getFormattedDatetime("2026-01-05 12:30:00")).toBe(text);
  expect(DatetimeUtil.parseDate(text)).toEqual(new Date(2026, 0, 5, 12, 30));
});

// A lone time needs two digits at its end: "7.05" is a time, but "7.5" could be a day in May and
// is refused.
it.each([
  ["M/D/YY", "h:mm A", "6/3/2009 2:30pm", "2009-06-03 14:30:00"],
  ["M/D/YY", "h:mm A", "6/3/09 14:30", "2009-06-03 14:30:00"],
  ["DD.MM.YYYY", "HH:mm", "3.6.2009 8:30 PM", "2009-06-03 20:30:00"],
  ["DD.MM.YYYY", "HH:mm", "8:30 pm", "1900-01-05 20:30:00"],
  ["M/D/YY", "h:mm A", "06-03-09", "2009-06-03 00:00:00"],
  ["M/D/YY", "h:mm A", "6/3/45", "1945-06-03 00:00:00"],
  ["M/D/YY", "h:mm A", "6/3/2062", "2062-06-03 00:00:00"],
  ["M/D/YY", "h:mm A", "1/2/00", "1900-01-02 00:00:00"],
  ["DD.MM.YYYY", "HH:mm", "3.6.09 7:05", "2009-06-03 07:05:00"],
  ["DD.MM.YYYY", "HH:mm", "3/6/2009 07.05", "2009-06-03 07:05:00"],
  ["M/D/YY", "h:mm A", "2:30pm", "1900-01-05 14:30:00"],
  ["M/D/YY", "h:mm A", "14:30", "1900-01-05 14:30:00"],
  ["M/D/YY", "h:mm A", "12:30", "1900-01-05 12:30:00"],
  ["M/D/YY", "h:mm A", "6/3/2009 12:30", "2009-06-03 12:30:00"],
  ["YYYY/M/D", "Ah:mm", "9:15", "1900-01-05 09:15:00"],
  ["DD.MM.YYYY", "HH:mm", "7:05", "1900-01-05 07:05:00"],
  ["D.M.YYYY", "H.mm", "7.05", "1900-01-05 07:05:00"],
  ["D.M.YYYY", "H.mm", "7.5", ""],
  ["DD.MM.YYYY", "HH:mm", "7.5.", ""],
  ["DD.MM.YYYY", "HH:mm", "31.6.2009", ""],
  ["DD.MM.YYYY", "HH:mm", "3.6.200", ""],
  ["DD.MM.YYYY", "HH:mm", "3.6.2009 7:", ""],
  ["DD.MM.YYYY", "HH:mm", "tomorrow", ""],
])("reads what is typed by %s %s: %s", (dateFormat, timeFormat, typed, time) => {
  DatetimeUtil.setLocale("en");
  DatetimeUtil.setDateFormat(dateFormat);
  DatetimeUtil.setTimeFormat(timeFormat);
  // The known date supplies the day for a lone time and the meaning of its own two digits: "00" is
  // 1900, while "09" is 2009. Noon leaves hours to spare before the day could change.
  expect(DatetimeUtil.readTyped(typed, DatetimeUtil.getDefaultDatetimeFormat(), new Date(1900, 0, 5, 12))).toBe(time);
});
