import { afterEach, beforeAll, expect, it, vi } from "vitest";
import { userEvent } from "vitest/browser";
import "#lib/framework";
import { wearLook } from "../theme/look.ts";
import "../theme/structure.ts";
import { viewport } from "../core/viewport.ts";
import { type NodeData, Tree, type TreeNode } from "./tree.ts";

beforeAll(wearLook);
afterEach(() => viewport().removeAll());

const texts = (tree: Tree) => [...tree.element.querySelectorAll(".x-row")].map((row) => row.textContent?.trim());

async function plant(root: NodeData[]): Promise<Tree> {
  const tree = viewport().add<Tree>(Tree.create({ root, height: 400, width: 400 }));
  await vi.waitFor(() => expect(texts(tree).length).toBeGreaterThan(0));
  return tree;
}

it("opens and closes nodes by tap and key, and finds those that were never seen", async () => {
  const given = [
    { id: "a", text: "A", children: [{ id: "b", text: "B", children: [] }] },
    { id: "c", text: "C" },
  ];
  const before = structuredClone(given);
  const tree = await plant(given);
  const heard: string[] = [];
  for (const event of ["select", "afteritemexpand", "afteritemcollapse"]) {
    tree.on(event, (...args: unknown[]) => heard.push(`${event} ${(args.at(-1) as TreeNode).get("id")}`));
  }
  await userEvent.click(tree.element.querySelector(".x-expander")!);
  expect(texts(tree)).toEqual(["A", "B", "C"]);
  tree.element.querySelector<HTMLElement>(".x-row")!.focus();
  await userEvent.keyboard("{ArrowLeft}");
  expect(texts(tree)).toEqual(["A", "C"]);
  const hidden = tree.getNodeById("b")!;
  tree.selectNode(hidden);
  hidden.append({ id: "d", text: "D" });
  hidden.set("text", "New");
  tree.expandNode(hidden);
  expect(texts(tree)).toEqual(["A", "New", "D", "C"]);
  hidden.remove();
  expect(texts(tree)).toEqual(["A", "C"]);
  expect(heard).toEqual(["afteritemexpand a", "afteritemcollapse a", "select b", "afteritemexpand b"]);
  expect(given).toEqual(before);
});

it("stays quick with fifty thousand nodes, because it draws a few", async () => {
  const children = Array.from({ length: 50_000 }, (_, index) => ({ id: index, text: `Part ${index}` }));
  const tree = await plant([{ id: "all", text: "All", children }]);
  tree.expandNode(tree.getNodeById("all")!);
  tree.selectNode(tree.getNodeById(49_999)!);
  await vi.waitFor(() => expect(texts(tree)).toContain("Part 49999"));
  expect(texts(tree).length).toBeLessThan(30);
});
