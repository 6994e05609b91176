/*
 * Checks in a real browser that a grid with more columns than fit scrolls sideways, by code and by
 * finger, while its headings stay above their cells and the held column stays at the left edge.
 */
import { afterEach, beforeAll, expect, it, vi } from "vitest";
import "#lib/framework";
import { viewport } from "../core/viewport.ts";
import { applyLook } from "../theme/look.ts";
import "../theme/structure.ts";
import { swipe } from "../testing/pointers.ts";
import { type Column, Grid } from "./grid.ts";

beforeAll(applyLook);
afterEach(() => viewport().removeAll());

it("scrolls to columns that have no room on the screen, with their headings, beside the one that is held", async () => {
  // Without a width, each column insists on 80 pixels, so 20 of them need 1600 in a grid of 400.
  const columns: Column[] = Array.from({ length: 20 }, (_, index) => ({
    text: `Part ${index}`,
    dataIndex: `part${index}`,
  }));
  columns[0]!.heldAt = 0;
  const grid = viewport().add<Grid>(Grid.create({ columns, data: [{ part19: "last" }], width: 400, height: 300 }));
  const lastOf = (row: string) => grid.element.querySelector(`${row} > .x-cell:last-child`)?.getBoundingClientRect();
  await vi.waitFor(() => expect(lastOf(".x-row")).toBeDefined());
  grid.getScrollable()!.scrollTo(Infinity, null);
  const [heading, cell] = [lastOf(".x-grid-header")!, lastOf(".x-row")!];
  expect([cell.x, cell.width]).toEqual([heading.x, heading.width]);
  expect(cell.right).toBeLessThanOrEqual(grid.element.getBoundingClientRect().right);
  expect(cell.width).toBeGreaterThanOrEqual(80);
  // Matches the heading as well as the cell of the held column.
  for (const held of grid.element.querySelectorAll(".x-cell:first-child")) {
    expect(held.getBoundingClientRect().x).toBe(grid.element.getBoundingClientRect().x);
  }
  const ends = vi.fn();
  grid.getScrollable()!.on("scrollend", (_scroller, x: number) => ends(x));
  await swipe(grid.element.querySelector(".x-row")!.children[18]!, 150);
  // The far end is at 1600 - 400 = 1200, so any smaller position means that the swipe scrolled
  // back.
  await vi.waitFor(() => expect(ends.mock.lastCall?.[0]).toBeLessThan(1200));
});
