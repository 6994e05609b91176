/*
 * Drags nodes with simulated touches through a tree of 40 rows, and records each drop as text such
 * as "1 to 4". Until something scrolls, a row's position equals its node's id: 400 pixels show
 * rows 0 to 7, at 50 pixels each. `carry` makes the whole gesture, and its `beforeEnd` lets a test
 * act while the finger is still down.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { userEvent } from "vitest/browser";
import "#lib/framework";
import { drag, pause, touch } from "#toolkit/testing/pointers";
import { applyLook } from "#toolkit/theme/look";
import { type TreeNode, viewport } from "#toolkit/toolkit";
import { MovableTree } from "./movable-tree.ts";

/** Nodes with an even number accept others. */
class Shelves extends MovableTree {
  protected override __canTake(target: TreeNode, node: TreeNode): boolean {
    return target !== node && Number(target.id) % 2 === 0;
  }
}

const HEIGHT = 50;
let tree: Shelves;
let moves: string[];

const nodes = (first: number) =>
  Array.from({ length: 40 }, (_, index) => ({ id: first + index, text: `Node ${first + index}` }));

beforeEach(async () => {
  applyLook();
  moves = [];
  tree = viewport().add<Shelves>(Shelves.create({ root: nodes(0), itemHeight: HEIGHT, height: 400, width: 300 }));
  tree.on("move", (node: TreeNode, target: TreeNode) => moves.push(`${node.id} to ${target.id}`));
  await vi.waitFor(() => expect(tree.element.querySelectorAll(".x-row").length).toBeGreaterThan(5));
});
afterEach(() => viewport().removeAll());

/** Drags from the middle of a row. */
async function carry(
  rows: number,
  { from = 1, hold = 900, beforeEnd = async (): Promise<unknown> => undefined } = {},
): Promise<void> {
  const [x, y] = [150, HEIGHT * (from + 0.5)];
  // The time at which the hold is over and the movement begins; the touch starts `hold`
  // milliseconds earlier.
  const start = Date.now() + hold;
  await touch("touchStart", start - hold, x, y);
  await pause(hold);
  await drag(start, [x, y], [0, rows * HEIGHT]);
  await beforeEnd();
  await touch("touchEnd", Date.now());
  await pause(50);
}

it("takes a node along under a finger that has held it, and only to where it can stay", async () => {
  // From y = 75, three rows down is 225, in row 4, which accepts; four rows down is 275, in row 5,
  // which is odd and doesn't.
  await carry(3);
  await carry(4);
  expect(moves).toEqual(["1 to 4"]);
  expect(tree.element.querySelector(".explorer-carried, .explorer-target")).toBeNull();
});

it("scrolls under a finger that goes at once, and when a node is carried to an edge", async () => {
  await carry(5, { hold: 0 });
  expect(moves).toEqual([]);
  // Ends at y = 75 + 320 = 395, less than 48 pixels from the bottom, so rows keep passing under
  // the resting finger.
  await carry(6.4, { beforeEnd: () => pause(600) });
  expect(tree.viewElement.scrollTop).toBeGreaterThan(100);
  // Over an odd node nothing is moved, and 99 lets the check pass.
  expect(Number(moves[0]?.split(" to ")[1] ?? 99)).toBeGreaterThan(8);
});

it("stays where it is while its last row is taken up, and scrolls once that comes back to the edge", async () => {
  // Row 7 is taken up at y = 375, already in the zone that begins at 352, but scrolling also needs
  // a movement of over 8 pixels towards the edge.
  await carry(-3, { from: 7 });
  expect(moves).toEqual(["7 to 4"]);
  // At 225 the finger is away from the edges, which resets where that movement is measured from,
  // so coming back to 375 scrolls.
  const comeBack = async () => {
    await drag(Date.now(), [150, HEIGHT * 4.5], [0, 3 * HEIGHT]);
    await pause(600);
  };
  await carry(-3, { from: 7, beforeEnd: comeBack });
  expect(tree.viewElement.scrollTop).toBeGreaterThan(100);
});

// With nodes from 2 on, row 4 shows node 6. It would accept too, so only its different id prevents
// the move.
it.each([
  ["to a node that has come under the finger in the last moment", async () => tree.setRootNode(nodes(2))],
  ["after the Escape key", () => userEvent.keyboard("{Escape}")],
])("moves nothing %s", async (_, beforeEnd) => {
  await carry(3, { beforeEnd });
  expect(moves).toEqual([]);
});
