import { Model } from "../data/model.ts";
import { Store } from "../data/store.ts";

/** A node of a tree. Nodes belong to the screen: the tree reads them, and never changes them. */
export interface TreeNode {
  id?: unknown;
  text?: string;
  /** The style class of the icon. */
  icon?: string;
  /** A node without children can't be opened. */
  children?: TreeNode[];
  /** If it is set, the node has a check box. */
  checked?: boolean;
}

/** Wraps a node as a record, which is what lists show. */
export class NodeRecord extends Model {
  get node(): TreeNode {
    return this.raw["node"] as TreeNode;
  }
}

/** Identifies a node when the screen replaces it by a new one: its id, or the node itself if it has none. */
export function keyOf(node: TreeNode): unknown {
  return node.id ?? node;
}

/**
 * The nodes of a tree that aren't hidden within a closed node, from top to bottom. They become records only when they are
 * drawn, since there may be thousands.
 */
export class RowsInSight extends Store {
  __nodes: TreeNode[] = [];
  __depths: number[] = [];
  readonly #records = new WeakMap<TreeNode, NodeRecord>();

  show(nodes: TreeNode[], depths: number[]): void {
    this.isLoaded = true;
    this.__nodes = nodes;
    this.__depths = depths;
    this.fire("refresh", this);
  }

  override getCount(): number {
    return this.__nodes.length;
  }

  override getAt(index: number): NodeRecord | undefined {
    const node = this.__nodes[index];
    return node && this.recordOf(node);
  }

  recordOf(node: TreeNode): NodeRecord {
    const record = this.#records.get(node) ?? NodeRecord.create({ id: node.id, node });
    this.#records.set(node, record);
    return record;
  }

  /** Finds a record even if its node has been replaced by another one with the same id. */
  override indexOf(record: Model): number {
    const key = keyOf((record as NodeRecord).node);
    return this.__nodes.findIndex((node) => keyOf(node) === key);
  }

  /** The row of the parent node. */
  indexAbove(index: number): number | undefined {
    const depth = this.__depths[index] ?? 0;
    for (let above = index - 1; above >= 0 && depth > 0; above--) if (this.__depths[above]! < depth) return above;
    return undefined;
  }
}
