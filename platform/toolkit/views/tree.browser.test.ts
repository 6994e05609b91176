/*
 * Mounts trees in the shared viewport of a real browser, works them by mouse, keyboard and method
 * calls, and compares the drawn rows with what is expected. Each test plants its own tree, and the
 * viewport is emptied afterwards. The node objects stay in the test's hands, so changing them and
 * having the tree show them again is part of what is checked.
 */
import { afterEach, beforeAll, expect, it, vi } from "vitest";
import { userEvent } from "vitest/browser";
import "#lib/framework";
import { applyLook } from "../theme/look.ts";
import "../theme/structure.ts";
import { viewport } from "../core/viewport.ts";
import { Tree } from "./tree.ts";
import type { NodeRecord, TreeNode } from "./tree-rows.ts";

beforeAll(applyLook);
afterEach(() => viewport().removeAll());

const texts = (tree: Tree) =>
  [...tree.element.querySelectorAll(".x-rows .x-row")].map((row) => row.textContent?.trim());

/**
 * Waits for the first drawn row, so an empty `root` would make it time out.
 */
async function plant(root: TreeNode[], aboveCls = ""): Promise<Tree> {
  const tree = viewport().add<Tree>(Tree.create({ root, height: 400, width: 400, aboveCls }));
  await vi.waitFor(() => expect(texts(tree).length).toBeGreaterThan(0));
  return tree;
}

it("opens and closes nodes by tap and key, and shows what its screen changes", async () => {
  const hidden: TreeNode = { id: "b", text: "B" };
  const root: TreeNode[] = [
    { id: "a", text: "A", children: [hidden] },
    { id: "c", text: "C" },
  ];
  const tree = await plant(root);
  const heard: string[] = [];
  tree.on("select", (_: Tree, { node }: NodeRecord) => heard.push(`select ${node.id}`));
  for (const event of ["afteritemexpand", "afteritemcollapse"]) {
    tree.on(event, (node: TreeNode) => heard.push(`${event} ${node.id}`));
  }
  await userEvent.click(tree.element.querySelector(".x-expander")!);
  expect(texts(tree)).toEqual(["A", "B", "C"]);
  tree.element.querySelector<HTMLElement>(".x-row")!.focus();
  // From A, which the click has opened: right moves to B, Enter selects it, left returns to the
  // parent A, and left again closes A.
  await userEvent.keyboard("{ArrowRight}{Enter}{ArrowLeft}{ArrowLeft}");
  expect(texts(tree)).toEqual(["A", "C"]);
  hidden.text = "New";
  hidden.children = [{ id: "d", text: "D" }];
  // Needs no `showNodes` before it: opening A and B collects the rows anew, which also picks up
  // the new text.
  tree.selectNode(hidden.children[0]!);
  expect(texts(tree)).toEqual(["A", "New", "D", "C"]);
  // A keeps its place among the open nodes but has no children left, so its rows go without an
  // "afteritemcollapse".
  root[0]!.children = [];
  tree.showNodes();
  expect(texts(tree)).toEqual(["A", "C"]);
  const byHand = ["afteritemexpand a", "select b", "afteritemcollapse a"];
  expect(heard).toEqual([...byHand, "afteritemexpand a", "afteritemexpand b", "select d"]);
});

it("leaves the keyboard with its node while others come above it", async () => {
  const nodes = (count: number) => Array.from({ length: count }, (_, index) => ({ id: index, text: `Part ${index}` }));
  const tree = await plant(nodes(60));
  tree.element.querySelector<HTMLElement>(".x-row")!.focus();
  await userEvent.keyboard("{End}");
  const focused = () => document.activeElement?.textContent?.trim();
  await vi.waitFor(() => expect(focused()).toBe("Part 59"));
  // The nodes are new objects with the old ids, and Part 59 moves from row 59 to row 60.
  tree.setRootNode([{ id: "new", text: "New" }, ...nodes(60)]);
  // Lets two frames pass, so that the check doesn't look at rows from before the change.
  await new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn)));
  expect(focused()).toBe("Part 59");
  await userEvent.keyboard("{ArrowUp}");
  expect(focused()).toBe("Part 58");
});

it("stays quick with fifty thousand nodes, because it draws a few, and keeps in sight what they belong to", async () => {
  const children = Array.from({ length: 50_000 }, (_, index) => ({ id: index, text: `Part ${index}` }));
  const tree = await plant([{ id: "all", text: "All", children }], "above");
  const above = () => tree.element.querySelector(".above")!.textContent?.trim();
  expect(above()).toBe("");
  // Takes the node from the same array, since the path to it is found by identity and not by id.
  tree.selectNode(children[49_999]!);
  await vi.waitFor(() => expect(texts(tree)).toContain("Part 49999"));
  expect(texts(tree).length).toBeLessThan(30);
  await vi.waitFor(() => expect(above()).toBe("All"));
  await userEvent.click(tree.element.querySelector(".above .x-expander")!);
  expect(texts(tree)).toEqual(["All"]);
});
