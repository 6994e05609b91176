import { expect, it } from "vitest";
import { DatetimeUtil } from "#lib/datetimeutils";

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
