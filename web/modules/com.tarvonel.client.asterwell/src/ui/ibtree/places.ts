/** Where a record can be put in the tree, and which references it has there. */
import type { IBNode } from "./node.ts";

/** A node, followed by all nodes above it. */
export type Path = readonly IBNode[];

/** A machine's references, by the short names of their fields. Empty where nothing of the kind is above it. */
export type Place = Record<"Site" | "Sub_Location" | "Parent" | "Top_Level", string>;

/** The kinds of nodes that can be moved into each kind. Sub-locations can't be moved. */
const TAKES: Partial<Record<string, readonly string[]>> = {
  LOCATION: ["IB", "LOCATION"],
  SUBLOCATION: ["IB"],
  IB: ["IB"],
};

export function placeBelow(path: Path): Place {
  const nearest = (nodeType: string) => path.find((node) => node.nodeType === nodeType)?.id ?? "";
  return {
    Site: nearest("LOCATION"),
    Sub_Location: nearest("SUBLOCATION"),
    Parent: nearest("IB"),
    Top_Level: path.findLast(({ nodeType }) => nodeType === "IB")?.id ?? "",
  };
}

/**
 * Where a new location is put when it is added from a node: into that location, or directly below the customer if the node is
 * in none.
 */
export function placeForLocation(path: Path): IBNode | undefined {
  const nearest = path.find(({ nodeType }) => nodeType === "LOCATION" || nodeType === "ACCOUNT");
  return nearest === path[0] || nearest?.nodeType === "ACCOUNT" ? nearest : undefined;
}

/** Whether a node can be moved into another one. Both are given with the nodes above them. */
export function canMove(moved: Path, target: Path): boolean {
  const [[node, parent], [to]] = [moved, target];
  if (!node || !to || !TAKES[to.nodeType]?.includes(node.nodeType)) return false;
  if (to.id === parent?.id || target.some(({ id }) => id === node.id) || accountOf(moved) !== accountOf(target))
    return false;
  const isTopmostPlace = node.nodeType === "LOCATION" && parent?.nodeType !== "LOCATION";
  return !isTopmostPlace;
}

/** Undefined if the tree shows only one customer, who is above all of it. */
function accountOf(path: Path): string | undefined {
  return path.find(({ nodeType }) => nodeType === "ACCOUNT")?.id;
}
