import type { IBNode } from "../ui/ibtree/node.ts";

/** Something that can be done with the chosen node. */
export interface Action {
  name: string;
  fits(node: IBNode): boolean;
  run(node: IBNode): unknown;
}
