/*
 * Checks, one table row at a time, how the words of configuration rows are brought into the
 * spelling that screens compare with, and which values must stay untouched.
 */
import { expect, it } from "vitest";
import { inOurSpelling } from "./our-spelling.ts";

/**
 * The only object known here. "PARENTID" can be matched only through the object named in the same
 * row.
 */
const SCHEMAS = { Account: { fields: { ParentId: { type: "VARCHAR" } } } } as const;

// Blanks and case don't count when a word is looked up: " False " is found as "false". "TRUE "
// keeps its blank where the column holds free text.
it.each<[string, table: string, row: object, stored: object]>([
  ["ticks", "SFProcessComponent", { enable_attachment: "TRUE" }, { enable_attachment: "true" }],
  [
    "ticks as numbers",
    "SFNamedSearchCriteria",
    { allow_override: 1, default_on: "0" },
    { allow_override: "true", default_on: "false" },
  ],
  ["ticks among the settings", "MobileDeviceSettings", { value: " False " }, { value: "false" }],
  ["words among the settings", "MobileDeviceSettings", { value: "tarvonel event" }, { value: "Tarvonel Event" }],
  ["words", "SFProcessComponent", { component_type: "Target" }, { component_type: "TARGET" }],
  [
    "names of objects with their fields",
    "SFProcessComponent",
    { object_name: "ACCOUNT", parent_column: "PARENTID" },
    { object_name: "Account", parent_column: "ParentId" },
  ],
  ["names of objects", "SFWizard", { object_name: "account " }, { object_name: "Account" }],
  [
    "but not what people read or compare",
    "SFExpressionComponent",
    { value: "TRUE ", operator: null },
    { value: "TRUE ", operator: null },
  ],
  ["nor other settings", "MobileDeviceSettings", { value: "{Name}, " }, { value: "{Name}, " }],
  ["nor words that nobody knows", "SFBusinessRule", { message_type: "Hint" }, { message_type: "Hint" }],
])("spells %s as the screens know them", (_, table, row, stored) => {
  expect(inOurSpelling(table, { ...row }, SCHEMAS)).toEqual(stored);
});
