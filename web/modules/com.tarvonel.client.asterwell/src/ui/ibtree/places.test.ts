import { expect, it } from "vitest";
import type { NodeType } from "#modules/com.tarvonel.client.asterwell.offline.model/src/records";
import type { IBNode } from "./node.ts";
import { canMove, placeBelow } from "./places.ts";

const KINDS: Record<string, NodeType> = { L: "LOCATION", S: "SUBLOCATION", M: "IB" };
const nodes = new Map<string, IBNode>();

/** Parses "Hall/Line/Filler". The first letter of each name gives its kind: L, S or M. */
function pathOf(text: string) {
  const ids = text.split("/").reverse();
  return ids.map((id) => {
    const node = nodes.get(id) ?? { id, recordId: id, text: id, nodeType: KINDS[id[0]!]!, children: [] };
    nodes.set(id, node);
    return node;
  });
}

it.each([
  ["L1/M1/M2", "L1/M3", true],
  ["L1/M1/M2", "L1/S1", true],
  ["L1/M1/M2", "L1", true],
  ["L1/L2", "L3", true],
  ["L1/M1", "L1", false], // it is already there
  ["L1/M1", "L1/M1", false],
  ["L1/M1", "L1/M1/M2/M3", false], // a part of the machine itself
  ["L1/L2", "L1/L2/L4", false],
  ["L1", "L3", false], // belongs directly to the customer
  ["L1/S1", "L3", false], // sub-locations can't be moved
  ["L1/L2", "L1/M1", false],
  ["L1/L2", "L1/S1", false],
])("moves %s to %s: %s", (moved, target, isAllowed) => {
  expect(canMove(pathOf(moved), pathOf(target))).toBe(isAllowed);
});

it("refers to what is nearest above, and to the topmost machine", () => {
  const place = { Site: "L2", Sub_Location: "S2", Parent: "M2", Top_Level: "M1" };
  expect(placeBelow(pathOf("L1/L2/S1/S2/M1/M2"))).toEqual(place);
  expect(placeBelow(pathOf("L1/L2"))).toEqual({ Site: "L2", Sub_Location: "", Parent: "", Top_Level: "" });
});
