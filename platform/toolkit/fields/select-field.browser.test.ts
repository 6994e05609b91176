import { afterEach, beforeAll, expect, it } from "vitest";
import { clearScreen, prepareToolkit } from "../testing/page.ts";
import { SelectField, viewport } from "../toolkit.ts";

beforeAll(prepareToolkit);
afterEach(clearScreen);

it.each([
  ["by arrows", ["Enter", "ArrowDown", "Enter"], "Code 1"],
  ["by an arrow that is held", ["ArrowDown", "ArrowDown", "ArrowDown", "Enter"], "Code 2"],
  ["by words with blanks", [..."code 2", "Enter"], "Code 2"],
  ["by a letter, and a blank that presses", ["r", " "], "Retired"],
])("takes keys as quick as fingers can press them, %s", (_, keys, expected) => {
  const options = ["Ordered", "Code 1", "Code 2", "Retired"].map((text) => ({ text, value: text }));
  const field = viewport().add<SelectField>(SelectField.create({ options, value: "Ordered" }));
  field.focus();
  for (const [at, key] of keys.entries()) {
    const press = { key, repeat: key === keys[at - 1], bubbles: true, cancelable: true };
    document.activeElement!.dispatchEvent(new KeyboardEvent("keydown", press));
  }
  expect(field.getValue()).toBe(expected);
});
