/*
 * Checks in a real browser what depends on layout: reading direction, the time taken by a huge
 * word, and whole lines. Each test applies the look first and adds its field to the viewport,
 * since sizes can only be measured on styled elements in the page. The expectations compare
 * measured positions and heights, not markup.
 */
import { expect, it } from "vitest";
import "#lib/framework";
import { viewport } from "../../core/viewport.ts";
import { applyLook } from "../../theme/look.ts";
import "../../theme/structure.ts";
import { KLORTextAreaField, KLORTextAreaFieldExtended } from "./text-areas.ts";

it("lets Arabic be read from the right, also around a Latin name", () => {
  applyLook();
  const field = KLORTextAreaFieldExtended.create({ readOnly: true, width: 400, value: "وحدة FM-20 جديدة" });
  viewport().add<KLORTextAreaFieldExtended>(field);
  const texts = document.createTreeWalker(field.element, NodeFilter.SHOW_TEXT);
  let text = texts.nextNode() as Text;
  // A range needs the text node itself, which lies deeper in the field. If the text is nowhere,
  // `text` becomes null and the test fails here.
  while (!text.data.includes("FM-20")) text = texts.nextNode() as Text;
  const placeOf = (word: string) => {
    const range = new Range();
    range.setStart(text, text.data.indexOf(word));
    range.setEnd(text, text.data.indexOf(word) + word.length);
    return range.getBoundingClientRect().left;
  };
  // Read from the right, the first word has the largest left edge.
  expect(placeOf("وحدة")).toBeGreaterThan(placeOf("FM-20"));
  expect(placeOf("FM-20")).toBeGreaterThan(placeOf("جديدة"));
});

it("shows one endless word, as copied messages hold them, without a long wait", async () => {
  applyLook();
  const [font] = await document.fonts.load('500 16px "Public Sans"');
  // Without a matching font face, `load` resolves to an empty list. Loading comes before the clock
  // starts, so it doesn't count.
  expect(font).toBeDefined();
  const begun = performance.now();
  const field = KLORTextAreaFieldExtended.create({ readOnly: true, width: 400, value: "W".repeat(60_000) });
  viewport().add<KLORTextAreaFieldExtended>(field);
  // Reading the heights forces the layout, so its time is included below.
  expect(field.isCut).toBe(true);
  expect(performance.now() - begun).toBeLessThan(10_000); // with kerning, it takes three times as long
});

it.each([
  [KLORTextAreaField, "top"],
  [KLORTextAreaField, "left"],
  [KLORTextAreaFieldExtended, "top"],
] as const)("never cuts a line of a long text through (%o, label at the %s)", (type, labelAlign) => {
  applyLook();
  const field = type.create({ label: "Problem", labelAlign, width: 400, value: "Machine stops. ".repeat(200) });
  viewport().add<KLORTextAreaField>(field);
  // The first element whose content is taller than its box.
  const text = [...field.element.querySelectorAll("*")].find((each) => each.clientHeight < each.scrollHeight)!;
  // A height of 240 with lines of 24 leaves 0, while 250 would leave 10, a line cut through.
  const line = Number.parseFloat(getComputedStyle(text).lineHeight);
  // at the top, and scrolled to the end
  expect([text.clientHeight % line, text.scrollHeight % line]).toEqual([0, 0]);
});
