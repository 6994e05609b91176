import { changeLog } from "#modules/com.tarvonel.client.asterwell.offline.model/src/edits/change-log";
import type { Values } from "#modules/com.tarvonel.client.asterwell.offline.model/src/requests";
import { Observable } from "#toolkit/core/observable";
import { type IBNode, textOf } from "./node.ts";
import { parentOf } from "./plant-tree.ts";

/**
 * The nodes of the tree, which all screens share. Every change to a node is made here, so that all screens see it. Fires
 * "change", and "loaded" (id) when a machine's parts have been read.
 */
export class InstalledBase extends Observable {
  /** The nodes at the top, which belong directly to the customer. */
  top: IBNode[] = [];
  /** Increases with each change. */
  revision = 0;
  #nodes = new Map<string, IBNode>();
  /** Records that lack a value required by the org. */
  #incomplete = new Set<string>();
  /** The record on the page, if the rules object to it. */
  #disputed?: string;
  /** `own`: marked nodes. `all`: marked nodes and all nodes above them. */
  #marked = { own: new Set<string>(), all: new Set<string>() };

  /** Replaces the whole tree. */
  replace(top: IBNode[], incomplete: string[]): void {
    this.top = top;
    this.#nodes = new Map();
    this.#incomplete = new Set(incomplete);
    this.#index(top);
    this.#tell();
  }

  #index(nodes: IBNode[], parentId?: string): void {
    for (const node of nodes) {
      node.parentId = parentId;
      this.#nodes.set(node.id, node);
      this.#index(node.children, node.id);
    }
  }

  /**
   * Finds a node by any id of its record. A sync may have changed the id, and the tree or the caller may still use the old one.
   */
  find(id: string | undefined): IBNode | undefined {
    if (id === undefined) return undefined;
    const known = this.#nodes.get(id);
    if (known) return known;
    const otherId = changeLog()
      .allIdsOf(id)
      .find((each) => this.#nodes.has(each));
    return otherId === undefined ? undefined : this.#nodes.get(otherId);
  }

  get byId(): Record<string, IBNode> {
    return Object.fromEntries(this.#nodes);
  }

  /** All nodes above a node, the nearest first. */
  above(node: IBNode): IBNode[] {
    const parent = this.find(node.parentId);
    return parent ? this.pathOf(parent) : [];
  }

  /** A node, followed by all nodes above it. */
  pathOf(node: IBNode): IBNode[] {
    return [node, ...this.above(node)];
  }

  /** Puts nodes below another one, or at the top. A node that is already in the tree is moved, with everything below it. */
  insert(nodes: IBNode[], parentId?: string, position?: number): void {
    for (const node of nodes) this.#cut(node);
    const siblings = this.#siblings(parentId);
    siblings.splice(position ?? siblings.length, 0, ...nodes);
    this.#index(nodes, parentId);
    this.#tell();
  }

  /** Moves a record's node to where its fields say it belongs, if the tree shows that place. */
  place(id: string, record: Values): "moved" | "unmoved" | "elsewhere" {
    const node = this.find(id);
    if (!node) return "unmoved";
    const [parentType, parentId] = parentOf(record, node.nodeType) ?? [];
    const parent = this.find(parentId);
    const isShown = parent ? !this.pathOf(parent).includes(node) : parentType === "ACCOUNT";
    if (!isShown) return "elsewhere";
    if (node.parentId === parent?.id) return "unmoved";
    this.insert([node], parent?.id);
    return "moved";
  }

  remove(node: IBNode): void {
    this.#cut(node);
    this.#forget(node);
    this.#tell();
  }

  #siblings(parentId: string | undefined): IBNode[] {
    return this.find(parentId)?.children ?? this.top;
  }

  #cut({ id }: IBNode): void {
    const node = this.find(id);
    const siblings = node && this.#siblings(node.parentId);
    const position = siblings?.indexOf(node!) ?? -1;
    if (position >= 0) siblings!.splice(position, 1);
  }

  #forget(node: IBNode): void {
    this.#nodes.delete(node.id);
    for (const child of node.children) this.#forget(child);
  }

  rename(id: string, name: string): void {
    const node = this.find(id);
    const text = node && textOf(id, name, node.nodeType);
    if (!node || !text || node.text === text) return;
    node.text = text;
    this.#tell();
  }

  /** Marks a record that lacks a required value, and all nodes above it, or removes the mark. */
  mark(recordId: string, isIncomplete = true): void {
    const id = this.find(recordId)?.id ?? recordId;
    if (this.#incomplete.has(id) === isIncomplete) return;
    if (isIncomplete) this.#incomplete.add(id);
    else this.#incomplete.delete(id);
    this.#tell();
  }

  /** Also marks the record on the page while the rules object to it. Only one record at a time can have this mark. */
  markDisputed(recordId?: string): void {
    if (recordId === this.#disputed) return;
    this.#disputed = recordId;
    this.#tell();
  }

  /** Ids of incomplete records that aren't in the tree. */
  get unseen(): string[] {
    return [...this.#incomplete].filter((id) => !this.find(id));
  }

  /** Whether something has to be corrected in the record itself. */
  isIncomplete({ id }: IBNode): boolean {
    return this.#marked.own.has(id);
  }

  /** Whether something has to be corrected in the record or in one below it. */
  isMarked({ id }: IBNode): boolean {
    return this.#marked.all.has(id);
  }

  #tell(): void {
    this.revision++;
    const own = [...this.#incomplete, this.#disputed].flatMap((id) => this.find(id) ?? []);
    const idsOf = (nodes: IBNode[]) => new Set(nodes.map(({ id }) => id));
    this.#marked = { own: idsOf(own), all: idsOf(own.flatMap((node) => this.pathOf(node))) };
    this.fire("change", this);
  }
}
