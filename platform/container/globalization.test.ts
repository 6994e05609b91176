/*
 * Compares patterns, separators and offsets with fixed expectations for several regions, which
 * rest on the locale and time zone data of the runtime.
 */
import { expect, it } from "vitest";
import { datePattern, offsetOf, separators } from "#container/globalization";

// The " de " of pt-BR is quoted with its spaces, since a bare "d" would stand for the day. The
// direction marks of ar-EG are no letters and stay unquoted.
it.each([
  { locale: "en-US", time: "h:mm a", date: "M/d/yy", longDate: "MMMM d, yyyy", grouping: ",", decimal: "." },
  { locale: "en-GB", time: "HH:mm", date: "dd/MM/yyyy", longDate: "d MMMM yyyy", grouping: ",", decimal: "." },
  { locale: "de-DE", time: "HH:mm", date: "dd.MM.yy", longDate: "d. MMMM yyyy", grouping: ".", decimal: "," },
  {
    locale: "ar-EG",
    time: "h:mm a",
    date: "d\u200f/M\u200f/yyyy",
    longDate: "d MMMM yyyy",
    grouping: ",",
    decimal: ".",
  },
  {
    locale: "pt-BR",
    time: "HH:mm",
    date: "dd/MM/yyyy",
    longDate: "d' de 'MMMM' de 'yyyy",
    grouping: ".",
    decimal: ",",
  },
])("writes dates and numbers as people do in $locale", ({ locale, time, date, longDate, ...marks }) => {
  const region = { locale, timeZone: "UTC" };
  expect(datePattern(region, "short", "time")).toBe(time);
  expect(datePattern(region, "short", "date")).toBe(date);
  expect(datePattern(region, "long", "date")).toBe(longDate);
  expect(separators(region)).toEqual(marks);
});

// New York comes twice because its offset depends on the day: five hours behind in January, four
// in July.
it.each([
  ["America/New_York", "2026-01-15", "-05:00"],
  ["America/New_York", "2026-07-15", "-04:00"],
  ["Asia/Kolkata", "2026-01-15", "+05:30"],
  ["UTC", "2026-01-15", "+00:00"],
  ["Etc/Unknown", "2026-01-15", "+00:00"],
])("knows the offset of %s on %s", (timeZone, day, offset) => {
  expect(offsetOf({ locale: "en-US", timeZone }, new Date(day))).toBe(offset);
});
