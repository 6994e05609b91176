import { expect, it } from "vitest";
import { offsetText } from "./sign-in-store.ts";

it.each([
  [-480, "-08:00"],
  [-210, "-03:30"],
  [0, "+00:00"],
  [330, "+05:30"],
])("writes an offset of %i minutes as %s", (minutes, text) => {
  expect(offsetText(minutes)).toBe(text);
});
