/*
 * Runs a TreeReader on a real InstalledBase while two handlers on the shared event bus answer its
 * requests from a small table of parts that contains loops. The handlers are bound once, before
 * the tests. Each test then opens a tree with a single topmost machine, lets the reader fill, find
 * or mark, and checks the nodes that result.
 */
import { beforeAll, expect, it } from "vitest";
import "#lib/framework";
import type { Event } from "#lib/api";
import { EventBus } from "#modules/com.tarvonel.client.asterwell.offline.model/src/event-bus";
import { InstalledBase } from "./installed-base.ts";
import { nodeOf } from "./node.ts";
import { TreeReader } from "./tree-reader.ts";

/** Two machines that are part of each other by mistake, with a seal in one of them, and a machine that is part of itself. */
const PARTS: Record<string, string[]> = { pump: ["valve", "seal"], valve: ["pump"], tank: ["tank"] };
/**
 * Starts with the record itself, which the reader skips. It walks the rest from the end: "valve"
 * isn't in the tree yet and is passed over, then "pump" is filled and brings "seal" with it.
 */
const ABOVE_SEAL = ["seal", "pump", "valve"];

const machine = (Id: string) => ({ Id, hasChild: Number(Id in PARTS) });

beforeAll(() => {
  const answer = (name: string, rowsFor: (machine: string) => object[]) =>
    EventBus.getInstance().bind(name, ({ data }: Event) => {
      const { request, responder } = data as {
        request: { parentIBId: string };
        responder: { result(rows: object[]): void };
      };
      responder.result(rowsFor(request.parentIBId));
    });
  answer("ASTERWELL.GET_MORE_IBS", (parent) => PARTS[parent]!.map(machine));
  answer("ASTERWELL.GET_ALL_PARENT_IBS", () => ABOVE_SEAL.map((ids) => ({ ids })));
});

/**
 * Every node counts as open, so reading "pump" goes straight on to "valve". That one names "pump"
 * again, which is dropped because it is already on the path.
 */
function openTree(top: string, incomplete: string[] = []) {
  const tree = new InstalledBase();
  const node = nodeOf(machine(top), "IB");
  tree.replace([node], incomplete);
  return { tree, node, reader: new TreeReader(tree, { isOpen: () => true, filters: () => [] }) };
}

it("comes to an end where a machine is said to be part of itself", async () => {
  const { node, reader } = openTree("tank");
  await reader.fill(node);
  expect(node).toMatchObject({ children: [], hasUnreadParts: false });
});

it("finds what hangs on machines that are said to be part of each other", async () => {
  const { reader } = openTree("pump");
  expect(await reader.find("seal")).toMatchObject({ parentId: "pump" });
});

it("marks a machine that nobody has opened when a part of it lacks a value", async () => {
  // "gone" is in no list of parts, so the search for it has to end without a node.
  const { tree, node, reader } = openTree("pump", ["seal", "gone"]);
  expect(tree.isMarked(node)).toBe(false);
  await reader.findIncomplete();
  expect(tree.isMarked(node)).toBe(true);
});
