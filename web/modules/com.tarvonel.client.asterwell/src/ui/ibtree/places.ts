/** Where a record may stand in the tree, and what it refers to there. */
import type { IBNode } from "./node.ts";

/** A node, then all above it up to the top. */
export type Path = readonly IBNode[];

/** The references of a machine, by their fields' short names. */
export type Place = Record<"Site" | "Sub_Location" | "Parent" | "Top_Level", string | undefined>;

/** Which kinds a node can get by moving. Sub-locations stay where they are. */
const TAKES: Partial<Record<string, readonly string[]>> = {
  LOCATION: ["IB", "LOCATION"],
  SUBLOCATION: ["IB"],
  IB: ["IB"],
};

export function placeBelow(path: Path): Place {
  const nearest = (nodeType: string) => path.find((node) => node.nodeType === nodeType)?.id;
  return {
    Site: nearest("LOCATION"),
    Sub_Location: nearest("SUBLOCATION"),
    Parent: nearest("IB"),
    Top_Level: path.findLast(({ nodeType }) => nodeType === "IB")?.id,
  };
}

/** Where a new location can stand that is made from a node: in that one, or with the customer when the node stands in none. */
export function placeForLocation(path: Path): IBNode | undefined {
  const nearest = path.find(({ nodeType }) => nodeType === "LOCATION" || nodeType === "ACCOUNT");
  return nearest === path[0] || nearest?.nodeType === "ACCOUNT" ? nearest : undefined;
}

/** Whether a node can be moved to another one, both given with all above them. */
export function canMove(moved: Path, target: Path): boolean {
  const [[node, parent], [to]] = [moved, target];
  if (!node || !to || !TAKES[to.nodeType]?.includes(node.nodeType)) return false;
  if (to.id === parent?.id || target.some(({ id }) => id === node.id) || accountOf(moved) !== accountOf(target))
    return false;
  const isTopmostPlace = node.nodeType === "LOCATION" && parent?.nodeType !== "LOCATION";
  return !isTopmostPlace;
}

/** Nothing in the tree of one customer, who stands above all of it. */
function accountOf(path: Path): string | undefined {
  return path.find(({ nodeType }) => nodeType === "ACCOUNT")?.id;
}
