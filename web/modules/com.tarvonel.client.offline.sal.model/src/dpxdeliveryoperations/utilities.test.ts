/*
 * Checks how Utilities.replaceLiteralsWithValue puts record values into the criteria of a lookup.
 * Each row of the table runs the default SQL rules against the same stubbed field, and the last
 * test runs the SOQL rules.
 */
import { expect, it } from "vitest";
import type { ValueSource } from "./lookup.ts";
import { Utilities } from "./utilities.ts";

const values: Record<string, unknown> = { City: "Kiel", Name: "O'Hara \\", Zip: "24103", Type: "noValue" };
/**
 * Header values contain a quote and a placeholder themselves, so the fourth row proves that a
 * filled-in value isn't searched again.
 */
const field = {
  getDataBinding: () => ({
    getRelatedBindingValue: (name: string, source: ValueSource) =>
      source === "CURRENTRECORD" ? values[name] : `header's [KLOR.CURRENTRECORD.${name}]`,
  }),
};

it.each([
  ["A = [KLOR.CURRENTRECORD.City] AND B = [KLOR.CURRENTRECORD.Type]", true, "A = 'Kiel' AND B = ''"],
  ["A = '[KLOR.CURRENTRECORD.Name]' AND B = [KLOR.CURRENTRECORD.Zip]", true, "A = 'O''Hara \\' AND B = 24103"],
  ["A = [KLOR.CURRENTRECORD.City]", false, "A = 'Kiel'"],
  ["A = [KLOR.CURRENTRECORDHEADER.City]", true, "A = 'header''s [KLOR.CURRENTRECORD.City]'"],
  ["A = [KLOR.CURRENTRECORD.City", true, "A = [KLOR.CURRENTRECORD.City"],
])("fills in %s", (criteria, addQuotes, filled) => {
  expect(Utilities.replaceLiteralsWithValue(criteria, field, addQuotes)).toBe(filled);
});

// The escaped quote in 'O\'Hara' must not end that text early, or the placeholder after it would
// be missed.
it("escapes values as the server's queries need it", () => {
  const criteria = "A = 'O\\'Hara' AND B = [KLOR.CURRENTRECORD.Name] AND C = 'x'";
  const filled = "A = 'O\\'Hara' AND B = 'O\\'Hara \\\\' AND C = 'x'";
  expect(Utilities.replaceLiteralsWithValue(criteria, field, true, "SOQL")).toBe(filled);
});
