import { Model } from "../data/model.ts";
import { Store } from "../data/store.ts";

/** What a tree shows. Its nodes belong to the screen: the tree reads them, and writes nothing into them. */
export interface TreeNode {
  id?: unknown;
  text?: string;
  /** A style class. */
  icon?: string;
  /** Without any, there is nothing to open. */
  children?: TreeNode[];
  /** Given, the node has a box to tick. */
  checked?: boolean;
}

/** A node on the screen, as lists know their records. */
export class NodeRecord extends Model {
  get node(): TreeNode {
    return this.raw["node"] as TreeNode;
  }
}

/** What stays the same when a node comes anew. */
export function keyOf(node: TreeNode): unknown {
  return node.id ?? node;
}

/** The nodes that no closed one hides, from top to bottom. Of thousands, those that are drawn become records. */
export class RowsInSight extends Store {
  nodes: TreeNode[] = [];
  depths: number[] = [];
  readonly #records = new WeakMap<TreeNode, NodeRecord>();

  show(nodes: TreeNode[], depths: number[]): void {
    this.isLoaded = true;
    this.nodes = nodes;
    this.depths = depths;
    this.fire("refresh", this);
  }

  override getCount(): number {
    return this.nodes.length;
  }

  override getAt(index: number): NodeRecord | undefined {
    const node = this.nodes[index];
    return node && this.recordOf(node);
  }

  recordOf(node: TreeNode): NodeRecord {
    const record = this.#records.get(node) ?? NodeRecord.create({ id: node.id, node });
    this.#records.set(node, record);
    return record;
  }

  /** Another node with the same id stands for the record's own. */
  override indexOf(record: Model): number {
    const key = keyOf((record as NodeRecord).node);
    return this.nodes.findIndex((node) => keyOf(node) === key);
  }

  /** The row of the node that a row's node belongs to. */
  indexAbove(index: number): number | undefined {
    const depth = this.depths[index] ?? 0;
    for (let above = index - 1; above >= 0 && depth > 0; above--) if (this.depths[above]! < depth) return above;
    return undefined;
  }
}
