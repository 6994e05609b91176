/*
 * Runs the formatters of `cellTexts` by field type, then once more with another number format. The
 * table's rows rely on the comma and point that number texts have before any format is adopted, so
 * the test that adopts one comes last.
 */
import { expect, it } from "vitest";
import { DatetimeUtil } from "#lib/datetimeutils";
import { adoptNumberFormat } from "#toolkit/fields/number-format";
import { cellTexts } from "./cell-texts.ts";

it.each([
  ["double", 1234.5, 0, "1,235"],
  ["double", "5", 2, "5.00"],
  ["currency", 0, 2, "0.00"],
  ["currency", "", 2, ""],
  ["percent", 12.5, 2, "12.50%"],
  ["percent", 0, 0, "0%"],
  ["percent", null, 0, ""],
  ["int", 42.5, 0, "43"],
  ["int", -2.5, 0, "-3"],
  ["int", "12345", 2, "12345"],
  ["int", -0.2, 0, "0"],
  ["int", " ", 0, ""],
  ["int", "n/a", 0, ""],
  ["date", "2026-06-16", 0, "16.06.2026"],
  ["datetime", "2026-06-16 22:30:00", 0, "17.06.2026 00:30"],
  ["datetime", "", 0, ""],
])("shows a %s of %j with %i decimals as %j", (type, value, decimals, text) => {
  DatetimeUtil.setDateFormat("DD.MM.YYYY");
  DatetimeUtil.setTimeFormat("HH:mm");
  // Berlin is two hours ahead of UTC in June, so 22:30 becomes 00:30 of the next day.
  DatetimeUtil.setTimezone("Europe/Berlin");
  expect(cellTexts[type]!(value, decimals)).toBe(text);
});

it("keeps an amount in one line where blanks group its thousands", () => {
  adoptNumberFormat({ DecimalSeparator: ",", ThousandSeparator: " " });
  expect(cellTexts["currency"]!(1234.5, 2)).toBe("1\u00a0234,50");
});
