import { afterEach, beforeAll, expect, it } from "vitest";
import { clearScreen, prepareToolkit } from "../testing/page.ts";
import { SelectField, viewport } from "../toolkit.ts";

beforeAll(prepareToolkit);
afterEach(clearScreen);

it("takes keys as quick as fingers can press them", () => {
  const options = ["Ordered", "Installed", "Retired"].map((text) => ({ text, value: text }));
  const field = viewport().add<SelectField>(SelectField.create({ options, value: "Ordered" }));
  field.focus();
  for (const key of ["Enter", "ArrowDown", "Enter"]) {
    document.activeElement!.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true, cancelable: true }));
  }
  expect(field.getValue()).toBe("Installed");
});
