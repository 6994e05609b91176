/** Runs in the browser: a customer's tree with all levels open, and its rows in the bare virtualiser. */
import { html } from "lit-html";
import { InstalledBase } from "#modules/com.tarvonel.client.asterwell/src/ui/ibtree/installed-base";
import type { IBNode } from "#modules/com.tarvonel.client.asterwell/src/ui/ibtree/node";
import { NodeView } from "#modules/com.tarvonel.client.asterwell/src/ui/ibtree/node-view";
import { clearScreen, prepareWidgets } from "#modules/com.tarvonel.client.ui.components.modern/src/testing/page";
import { type TreeNode, viewport } from "#toolkit/toolkit";
import { drawBare, nextFrame, painted, ROWS, scrolled, type Times } from "./rows.ts";

const HEIGHT = 48;
/** Each node gets this many children, until there are enough nodes. */
const CHILDREN = 6;

/**
 * The text has to start with "customer", because `painted` waits until "customer 1" can be read in
 * the element.
 */
const nodes: IBNode[] = Array.from({ length: ROWS }, (_, index) => {
  const id = String(index);
  return { id, recordId: id, text: `customer ${index}`, nodeType: "IB", children: [] };
});
// Node 0 is the root and has no parent. Nodes 1 to 6 go under node 0, as ceil(6 / 6) - 1 = 0, and
// node 7 goes under node 1, as ceil(7 / 6) - 1 = 1.
for (const [index, node] of nodes.entries()) if (index > 0) nodes[Math.ceil(index / CHILDREN) - 1]!.children.push(node);

class OpenTree extends NodeView {
  /**
   * Whether a node is open follows from its children alone, so no level has to be opened first and
   * the leaves count as closed.
   */
  override isExpanded({ children }: TreeNode): boolean {
    return children!.length > 0;
  }
}

export async function inOurTree(): Promise<Times> {
  prepareWidgets();
  await nextFrame();
  const start = performance.now();
  const installedBase = new InstalledBase();
  const tree = viewport().add<OpenTree>(OpenTree.create({ installedBase, width: "100%", height: "100%" }));
  installedBase.on("change", () => tree.showNodes());
  // The root is enough, as it leads to the other nodes through `children`. The listener is added
  // before this call so that it can't miss a change made here.
  installedBase.replace(nodes.slice(0, 1), []);
  await painted(tree.element);
  const paint = performance.now() - start;
  const scroll = await scrolled(tree.viewElement);
  clearScreen();
  return { paint, scroll };
}

/**
 * The rows come in the order of the array, level by level, and not below their parents as in a
 * tree.
 */
export function inBareRows(): Promise<Times> {
  return drawBare(
    HEIGHT,
    (index, place) =>
      html`<div class="x-row" data-kind="IB" style=${place}>
        <span class="x-expander" data-state="open"></span>
        <span class="x-tree-icon"></span>
        <span class="x-tree-text">${nodes[index]!.text}</span>
      </div>`,
  );
}
