import { html, type TemplateResult } from "lit-html";
import type { Accessors } from "../core/configurable.ts";
import { Model, type Row } from "../data/model.ts";
import { Store } from "../data/store.ts";
import { RecordView, type RecordViewOptions } from "./record-view.ts";

/** What a node is made of. An empty list of children makes no leaf: the node can be opened all the same. */
export interface NodeData extends Row {
  id?: unknown;
  text?: string;
  /** A style class. */
  icon?: string;
  children?: NodeData[];
  /** Given, the node has a box to tick. */
  checked?: boolean;
}

/** One node of a tree. Its children are made when somebody asks for them; the data given are never written to. */
export class TreeNode extends Model {
  parentNode?: TreeNode;
  isExpanded = false;
  #children?: TreeNode[];

  get isLeaf(): boolean {
    return this.#children === undefined && this.raw["children"] === undefined;
  }

  get depth(): number {
    return this.parentNode ? this.parentNode.depth + 1 : -1;
  }

  get children(): TreeNode[] {
    this.#children ??= ((this.raw["children"] as NodeData[] | undefined) ?? []).map((data) => this.#nodeOf(data));
    return this.#children;
  }

  #nodeOf(data: NodeData): TreeNode {
    const node = TreeNode.create(data);
    node.parentNode = this;
    return node;
  }

  append(data: NodeData | TreeNode): TreeNode {
    return this.insert(this.children.length, data);
  }

  insert(position: number, data: NodeData | TreeNode): TreeNode {
    const node = data instanceof TreeNode ? data : this.#nodeOf(data);
    node.remove();
    node.parentNode = this;
    this.children.splice(position, 0, node);
    this.#tellStructure();
    return node;
  }

  /** Takes the node out of its tree, with all that is below it. */
  remove(): void {
    const parent = this.parentNode;
    const position = parent?.children.indexOf(this) ?? -1;
    if (position < 0) return;
    parent!.children.splice(position, 1);
    this.parentNode = undefined;
    parent!.#tellStructure();
  }

  #tellStructure(): void {
    let top: TreeNode = this;
    while (top.parentNode) top = top.parentNode;
    top.fire("structure", this);
  }

  /** At any depth, also under closed nodes. */
  find(id: unknown): TreeNode | undefined {
    if (this.get("id") === id) return this;
    for (const child of this.children) {
      const found = child.find(id);
      if (found) return found;
    }
    return undefined;
  }

  /** The node and all open nodes below it, from top to bottom. */
  visible(into: TreeNode[] = []): TreeNode[] {
    for (const child of this.children) {
      into.push(child);
      if (child.isExpanded) child.visible(into);
    }
    return into;
  }
}

export interface TreeOptions extends RecordViewOptions {
  /** The topmost nodes; the root above them, with the id "root", is never shown. */
  root?: NodeData[];
}

const INDENT = 24;

/** Nodes that open and close. Fires "select", "checkchange" (node, flag), "afteritemexpand" and "afteritemcollapse" (node). */
export interface Tree<Options extends TreeOptions = TreeOptions>
  extends Accessors<Omit<TreeOptions, keyof RecordViewOptions | "root">> {
  readonly settings: Options;
}
export class Tree<Options extends TreeOptions = TreeOptions> extends RecordView<Options> {
  static override readonly options: TreeOptions & Record<string, unknown> = { scrollToTopOnRefresh: false, root: [] };

  #root = TreeNode.create({});

  protected override initialize(): void {
    this.element.classList.add("x-tree");
    this.bodyElement.role = "tree";
    super.initialize();
  }

  getRootNode(): TreeNode {
    return this.#root;
  }

  /** Another tree comes in the place of this one, and nothing is selected. */
  setRootNode(children: NodeData[]): void {
    this.deselectAll(true);
    this.#root = TreeNode.create({ id: "root", children });
    this.#root.on("structure", this.#showNodes, this);
    this.#showNodes();
  }

  protected updateRoot(children: NodeData[]): void {
    this.setRootNode(children);
  }

  #showNodes(): void {
    if (!this.getStore()) this.setStore(Store.create({}));
    this.getStore()!.setData(this.#root.visible());
  }

  getNodeById(id: unknown): TreeNode | undefined {
    return this.#root.find(id);
  }

  expandNode(node: TreeNode): void {
    if (node.isExpanded || node.isLeaf) return;
    node.isExpanded = true;
    this.#showNodes();
    this.fire("afteritemexpand", node);
  }

  collapseNode(node: TreeNode): void {
    if (!node.isExpanded) return;
    node.isExpanded = false;
    this.#showNodes();
    this.fire("afteritemcollapse", node);
  }

  /** Opens everything above a node and selects it. */
  selectNode(node: TreeNode): void {
    for (let above = node.parentNode; above?.parentNode; above = above.parentNode) above.isExpanded = true;
    this.#showNodes();
    this.focusRow(this.getStore()!.indexOf(node));
    this.select(node);
  }

  protected override get rowRole(): string {
    return "treeitem";
  }

  protected override initializeRows(): void {
    const { lifetime: signal } = this;
    this.bodyElement.addEventListener("click", (event) => this.#tapControl(event), { signal, capture: true });
    this.bodyElement.addEventListener("keydown", (event) => this.#openByKey(event), { signal });
  }

  #tapControl(event: MouseEvent): void {
    const target = event.target as HTMLElement;
    const node = this.rowOf(target)?.record as TreeNode | undefined;
    if (!node || !target.closest(".x-expander, .x-tree-check")) return;
    event.stopPropagation();
    if (target.closest(".x-expander")) this.#toggle(node);
    else {
      node.set("checked", (target as HTMLInputElement).checked);
      this.fire("checkchange", node, node.get("checked"));
    }
  }

  #toggle(node: TreeNode): void {
    if (node.isExpanded) this.collapseNode(node);
    else this.expandNode(node);
  }

  #openByKey(event: KeyboardEvent): void {
    const node = this.rowOf(event.target)?.record as TreeNode | undefined;
    if (!node) return;
    const index = this.getStore()!.indexOf(node);
    if (event.key === "ArrowRight") this.expandNode(node);
    else if (event.key === "ArrowLeft" && node.isExpanded) this.collapseNode(node);
    else if (event.key === "ArrowLeft" && node.depth > 0) {
      this.focusRow(this.getStore()!.indexOf(node.parentNode!));
      return;
    } else return;
    event.preventDefault();
    this.focusRow(index);
  }

  protected drawRow(record: Model): TemplateResult {
    const node = record as TreeNode;
    const state = node.isLeaf ? "leaf" : node.isExpanded ? "open" : "closed";
    const checked = node.get("checked");
    return html`<span class="x-expander" data-state=${state} style="margin-inline-start: ${node.depth * INDENT}px"></span>
      ${
        checked === undefined
          ? ""
          : html`<input type="checkbox" class="x-check x-tree-check" tabindex="-1" aria-label="✓" .checked=${checked === true} />`
      }
      ${node.get("icon") ? html`<span class="x-tree-icon ${node.get("icon")}"></span>` : ""}
      <span class="x-tree-text">${node.get("text") ?? ""}</span>`;
  }
}
