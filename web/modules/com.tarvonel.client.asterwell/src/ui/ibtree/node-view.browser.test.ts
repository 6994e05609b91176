/*
 * Checks which rows remain when the view is narrowed to some records or hides kinds of nodes. Both
 * tests fill an `InstalledBase` and give it to a `NodeView`; the first reads the drawn rows, the
 * second the view's store.
 */
import { expect, it } from "vitest";
import { page } from "vitest/browser";
import { prepareToolkit } from "#toolkit/testing/page";
import { type NodeRecord, viewport } from "#toolkit/toolkit";
import { InstalledBase } from "./installed-base.ts";
import type { IBNode } from "./node.ts";
import { NodeView } from "./node-view.ts";

/**
 * Text and id are the same, so the expected rows can be given by id.
 */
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
  // The line is only above wanted records, so it loses the mixer. The pump is above the wanted
  // seal, but also part of the wanted filler, so it keeps the motor.
  view.narrowTo(["Filler", "Seal"]);
  for (const each of [...installedBase.top, filler, pump]) view.expandNode(each);
  await expect.element(page.getByRole("treeitem", { name: "Motor" })).toBeVisible();
  const shown = page.getByRole("treeitem").elements();
  expect(shown.map((row) => row.textContent?.trim())).toEqual(["Line", "Filler", "Pump", "Seal", "Motor"]);
});

it("leaves out places but not what is in them, and machines that were swapped with all their parts", () => {
  const installedBase = new InstalledBase();
  const place = (id: string, children: IBNode[]): IBNode => ({ ...node(id, children), nodeType: "LOCATION" });
  const swapped = { ...node("Old pump", [node("Old valve")]), isSwapped: true };
  installedBase.replace([place("Hall", [place("Cellar", [node("New pump"), swapped])])], []);
  const view = viewport().add<NodeView>(NodeView.create({ installedBase, height: 400 }));
  const rows = view.getStore()!;
  const shown = () => Array.from({ length: rows.getCount() }, (_, at) => (rows.getAt(at) as NodeRecord).node.text);
  view.hideKind("loc", true);
  // Hall and cellar are both hidden, so the cellar's machines move up two levels. The old valve
  // isn't listed, since the old pump is closed.
  expect(shown()).toEqual(["New pump", "Old pump"]);
  view.hideKind("swap", true);
  // Unlike a place, a swapped machine doesn't leave its parts behind: the old valve must not take
  // its stead.
  expect(shown()).toEqual(["New pump"]);
  view.hideKind("swap", false);
  view.hideKind("loc", false);
  // The hall is back as a closed node, so nothing in it is listed.
  expect(shown()).toEqual(["Hall"]);
});
