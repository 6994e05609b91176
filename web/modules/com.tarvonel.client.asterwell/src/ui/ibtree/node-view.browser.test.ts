import { expect, it } from "vitest";
import { page } from "vitest/browser";
import { prepareToolkit } from "#toolkit/testing/page";
import { viewport } from "#toolkit/toolkit";
import { InstalledBase } from "./installed-base.ts";
import type { IBNode } from "./node.ts";
import { NodeView } from "./node-view.ts";

const node = (id: string, children: IBNode[] = []): IBNode => {
  return { id, recordId: id, text: id, nodeType: "IB", children };
};

it("shows an order's machines with all of their parts, also where one of these is on the order, too", async () => {
  prepareToolkit();
  const installedBase = new InstalledBase();
  const pump = node("Pump", [node("Seal"), node("Motor")]);
  const filler = node("Filler", [pump]);
  installedBase.replace([node("Line", [filler, node("Mixer")])], []);
  const view = viewport().add<NodeView>(NodeView.create({ installedBase, height: 400 }));
  view.narrowTo(["Filler", "Seal"]);
  for (const each of [...installedBase.top, filler, pump]) view.expandNode(each);
  await expect.element(page.getByRole("treeitem", { name: "Motor" })).toBeVisible();
  const shown = page.getByRole("treeitem").elements();
  expect(shown.map((row) => row.textContent?.trim())).toEqual(["Line", "Filler", "Pump", "Seal", "Motor"]);
});
