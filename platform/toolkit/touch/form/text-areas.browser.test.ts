/*
 * Checks that a read-only text area cuts an unbroken word of 60,000 letters, and does so within a
 * time limit.
 */
import { expect, it } from "vitest";
import "#lib/framework";
import { viewport } from "../../core/viewport.ts";
import { wearLook } from "../../theme/look.ts";
import "../../theme/structure.ts";
import { KLORTextAreaFieldExtended } from "./text-areas.ts";

it("shows one endless word, as copied messages hold them, without a long wait", async () => {
  wearLook();
  // Loading comes before the clock starts, so it isn't counted. Without a matching font face the
  // list is empty and the next line fails.
  const [font] = await document.fonts.load('500 16px "Public Sans"');
  expect(font).toBeDefined();
  const begun = performance.now();
  const field = KLORTextAreaFieldExtended.create({ readOnly: true, width: 400, value: "W".repeat(60_000) });
  viewport().add<KLORTextAreaFieldExtended>(field);
  expect(field.isCut).toBe(true);
  expect(performance.now() - begun).toBeLessThan(10_000); // three times that where letters are kerned
});
