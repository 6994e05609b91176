/*
 * Renders a grid with `fitsTexts` in a real browser and counts the lines that the texts of its
 * first row take up. Each test gets its grid from `showParts` and then polls `linesOf`, because
 * columns are fitted some time after the rows are drawn.
 */
import { afterEach, beforeAll, expect, it, onTestFinished, vi } from "vitest";
import "#lib/framework";
import { viewport } from "../core/viewport.ts";
import type { Row } from "../data/model.ts";
import { Store } from "../data/store.ts";
import { applyLook } from "../theme/look.ts";
import "../theme/structure.ts";
import { Grid } from "./grid.ts";

beforeAll(async () => {
  applyLook();
  await document.fonts.load("600 16px 'Public Sans'"); // a font that is loaded later would change the widths
});
afterEach(() => viewport().removeAll());

const HEADINGS = ["Product", "Component", "Actual Quantity", "Estimated Line Total", "Date Requested", "Note"];
const PART = { Product: "Filling Machine FM-20", "Actual Quantity": "1.00", "Estimated Line Total": "48,000.00" };

function showParts(width: number, data: Row[] = [PART]) {
  const columns = HEADINGS.map((text) => ({ text, dataIndex: text }));
  const store = Store.create({ data });
  const grid = viewport().add<Grid>(Grid.create({ columns, store, autoHeight: true, fitsTexts: true, width }));
  return { grid, store };
}

/** The number of lines of each text in the first row, after checking that no text is cut off. */
function linesOf({ element }: Grid): number[] {
  return [...element.querySelectorAll(".x-row:first-child .x-lines")].map((text) => {
    // Inside `vi.waitFor`, a failure here only leads to another try.
    expect(text.scrollHeight).toBe(text.clientHeight);
    // The unit stays 24 pixels even when letters grow, so two lines of 36 count as 72 / 24 = 3.
    return text.clientHeight / 24;
  });
}

it.each([
  ["one line where others leave room", 700, 1],
  ["two where there is less", 560, 2],
  ["two where the grid is wider than the screen", 300, 2],
])("shows a part's whole name in %s, below its heading", async (_, width, lines) => {
  const { grid } = showParts(width);
  await vi.waitFor(() => expect(linesOf(grid)[0]).toBe(lines));
  // Suits a single row only, since the cells of further rows would make the list longer than that
  // of the headings.
  const edges = (row: string) =>
    [...grid.element.querySelectorAll(`${row} > .x-cell`)].map((cell) => Math.round(cell.getBoundingClientRect().x));
  expect(edges(".x-row")).toEqual(edges(".x-grid-header"));
});

it("follows a name that changes, also out of sight", async () => {
  const { grid, store } = showParts(700, [{ ...PART, Product: "Valve" }]);
  grid.hide();
  // Fitting gives up while the grid is hidden, so the new name gets its width only once the grid
  // is painted again.
  store.getAt(0)!.set("Product", PART.Product);
  grid.show();
  await vi.waitFor(() => expect(linesOf(grid)[0]).toBe(1));
});

it("follows letters that grow", async () => {
  const { grid } = showParts(300);
  // Waiting for two lines first proves that the later three come from the larger letters.
  await vi.waitFor(() => expect(linesOf(grid)[0]).toBe(2));
  const device = document.documentElement.style;
  device.setProperty("--type-text", "400 24px / 36px 'Public Sans'"); // as people set it on their tablet
  // The property sits on the root element, which emptying the viewport doesn't reset.
  onTestFinished(() => void device.removeProperty("--type-text"));
  await vi.waitFor(() => expect(linesOf(grid)[0]).toBe(3)); // two lines, each half as high again
});
