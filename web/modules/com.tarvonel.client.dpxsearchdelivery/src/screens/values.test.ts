/*
 * Checks that readable leaves alone values that arrive already formatted.
 */
import { expect, it } from "vitest";
import "#lib/framework";
import { adoptNumberFormat } from "#toolkit/fields/number-format";
import { readable } from "./values.ts";

it.each([
  ["DATETIME", "12/28/2026 8:00 AM"],
  ["DATETIME", "28.12.2026"],
  ["DATE", "28.12.2026"],
  ["CURRENCY", "EUR 1,234.50"],
  ["BOOLEAN", "Yes"],
])("shows a value as the office has written it for people: %s %s", (displayType, written) => {
  // With a decimal comma in force, "EUR 1,234.50" must not have its point replaced; it isn't a
  // plain number, so it stays as written.
  adoptNumberFormat({ DecimalSeparator: ",", ThousandSeparator: "." });
  const field = { displayType, isNameField: () => false, labelOf: (value: string) => value };
  expect(readable(field as never, written)).toBe(written);
});
