/*
 * Checks recordLimits case by case: 1000 is cut to 400, 80 adds nothing because 150 is already
 * offered, and "many" is ignored.
 */
import { expect, it } from "vitest";
import { recordLimits } from "./record-limits.ts";

it.each([
  [25, null, [25, 50, 100, 150]],
  [25, "300", [25, 50, 100, 150, 300]],
  [25, "1000", [25, 50, 100, 150, 400]],
  [25, "80", [25, 50, 100, 150]],
  [75, "150", [25, 50, 75, 100, 150]],
  [undefined, "many", [25, 50, 100, 150]],
])("offers, for a normal number of %j and a greatest of %j, %j records", (normal, greatest, offered) => {
  expect(recordLimits(normal, greatest)).toEqual(offered);
});
