import { html, nothing, render, type TemplateResult } from "lit-html";
import type { Accessors, Defaults } from "../core/configurable.ts";
import type { Model } from "../data/model.ts";
import { RecordView, type RecordViewOptions } from "./record-view.ts";
import { keyOf, type NodeRecord, RowsInSight, type TreeNode } from "./tree-rows.ts";

export interface TreeOptions extends RecordViewOptions {
  /** The topmost nodes. */
  root?: TreeNode[];
  /** Keeps the parent of the first visible node in sight above all rows, with this style class. */
  aboveCls?: string;
}

/**
 * A tree of nodes that open and close. When nodes are replaced by others with the same ids, the open ones stay open. Fires
 * "select" (tree, record), "checkchange" (node, flag), "afteritemexpand" and "afteritemcollapse" (node).
 */
export interface Tree<Options extends TreeOptions = TreeOptions>
  extends Accessors<Omit<TreeOptions, keyof RecordViewOptions | "root">> {
  readonly __settings: Options;
}
export class Tree<Options extends TreeOptions = TreeOptions> extends RecordView<Options> {
  static override readonly options: Defaults<Tree> = {
    ...RecordView.options,
    scrollToTopOnRefresh: false,
    root: [],
    aboveCls: "",
  };

  readonly #rows = RowsInSight.create();
  readonly #open = new Set<unknown>();
  readonly #above = document.createElement("div");
  #root: TreeNode[] = [];

  override initialize(): void {
    this.element.classList.add("x-tree");
    this.__bodyElement.role = "tree";
    this.setStore(this.#rows);
    super.initialize();
    if (!this.getAboveCls()) return;
    this.#above.className = this.getAboveCls()!;
    this.#above.ariaHidden = "true"; // screen readers read the row itself
    this.#above.addEventListener("click", (event) => this.#tapAbove(event), { signal: this.__lifetime });
    this.viewElement.prepend(this.#above);
  }

  /** Replaces all nodes. Nothing is selected then. */
  setRootNode(nodes: TreeNode[]): void {
    this.deselectAll(true);
    this.#root = nodes;
    this.showNodes();
  }

  protected updateRoot(nodes: TreeNode[] | null): void {
    this.setRootNode(nodes ?? []);
  }

  /** Shows the nodes again after they have changed. */
  showNodes(): void {
    const nodes: TreeNode[] = [];
    const depths: number[] = [];
    const collect = (children: TreeNode[], depth: number) => {
      for (const node of children) {
        nodes.push(node);
        depths.push(depth);
        if (this.isExpanded(node)) collect(this.__childrenOf(node), depth + 1);
      }
    };
    collect(this.__childrenOf(), 0);
    this.#rows.show(nodes, depths);
  }

  /** The children that are shown below a node; without a node, the topmost nodes. */
  protected __childrenOf(node?: TreeNode): TreeNode[] {
    return node ? (node.children ?? []) : this.#root;
  }

  /** Keeps open nodes open when they have got new ids. */
  renewIds(newIdOf: (id: string) => string): void {
    for (const id of [...this.#open]) {
      const newId = typeof id === "string" ? newIdOf(id) : id;
      if (newId !== id && this.#open.delete(id)) this.#open.add(newId);
    }
  }

  isExpanded(node: TreeNode): boolean {
    return this.#open.has(keyOf(node));
  }

  expandNode(node: TreeNode): void {
    if (this.isExpanded(node) || this.__childrenOf(node).length === 0) return;
    this.#open.add(keyOf(node));
    this.showNodes();
    this.fire("afteritemexpand", node);
  }

  collapseNode(node: TreeNode): void {
    if (!this.#open.delete(keyOf(node))) return;
    this.showNodes();
    this.fire("afteritemcollapse", node);
  }

  /** Opens everything above a node, brings it into sight and selects it. False when the tree doesn't show the node. */
  selectNode(node: TreeNode): boolean {
    if (!this.uncoverNode(node)) return false;
    this.__showRow(this.#rows.__nodes.indexOf(node));
    this.select(this.#rows.recordOf(node));
    return true;
  }

  /** Opens everything above a node. False when the tree doesn't show the node. */
  uncoverNode(node: TreeNode): boolean {
    const closed = this.#pathTo(node)?.filter((above) => !this.isExpanded(above));
    if (!closed) return false;
    for (const above of closed) this.#open.add(keyOf(above));
    this.showNodes();
    for (const above of closed) this.fire("afteritemexpand", above);
    return true;
  }

  #pathTo(wanted: TreeNode, below?: TreeNode): TreeNode[] | undefined {
    const nodes = this.__childrenOf(below);
    if (nodes.includes(wanted)) return [];
    for (const node of nodes) {
      const path = this.#pathTo(wanted, node);
      if (path) return [node, ...path];
    }
    return undefined;
  }

  /** Selects a node without events and without scrolling, even if it is hidden in a closed one. */
  markNode(node: TreeNode): void {
    this.select(this.#rows.recordOf(node), false, true);
  }

  /** A selected node stays selected while one above it is closed. */
  protected override __isPresent(): boolean {
    return true;
  }

  protected override get __rowRole(): string {
    return "treeitem";
  }

  /** Rows that are scrolled into sight stay clear of the parent's row at the top. */
  protected override get __headroom(): number {
    return this.getAboveCls() ? (this.getItemHeight() ?? 0) : 0;
  }

  protected override __initializeRows(): void {
    const { __lifetime: signal } = this;
    this.__bodyElement.addEventListener("click", (event) => this.#tapControl(event), { signal, capture: true });
    this.__bodyElement.addEventListener("keydown", (event) => this.#moveByKey(event), { signal });
  }

  #tapControl(event: MouseEvent): void {
    const target = event.target as HTMLElement;
    const row = this.__rowOf(target);
    if (!row || !target.closest(".x-expander, .x-tree-check")) return;
    const { node } = row.record as NodeRecord;
    if (target.closest(".x-tree-check")) this.fire("checkchange", node, (target as HTMLInputElement).checked);
    else if (this.__childrenOf(node).length > 0) this.#toggle(node);
    else return; // a leaf has no arrow, so a tap there is meant for the row
    event.stopPropagation();
  }

  #toggle(node: TreeNode): void {
    if (this.isExpanded(node)) this.collapseNode(node);
    else this.expandNode(node);
  }

  #moveByKey(event: KeyboardEvent): void {
    const row = this.__rowOf(event.target);
    if (!row) return;
    const { node } = row.record as NodeRecord;
    const last = this.#rows.getCount() - 1;
    const steps: Record<string, () => number | undefined> = {
      Home: () => 0,
      End: () => last,
      ArrowRight: () => {
        if (this.isExpanded(node)) return this.__childrenOf(node).length > 0 ? row.index + 1 : row.index;
        this.expandNode(node);
        return row.index;
      },
      ArrowLeft: () => {
        if (!this.isExpanded(node)) return this.#rows.indexAbove(row.index) ?? row.index;
        this.collapseNode(node);
        return row.index;
      },
    };
    const index = steps[event.key]?.();
    if (index === undefined) return;
    event.preventDefault();
    this.focusRow(index);
  }

  protected override __drawRows(): void {
    super.__drawRows();
    for (const row of this.__bodyElement.children)
      this.#describe(row as HTMLElement, Number((row as HTMLElement).dataset["index"]));
    if (this.getAboveCls()) this.#drawAbove();
  }

  #describe(row: HTMLElement, index: number): void {
    const node = this.#rows.__nodes[index];
    if (!node) return;
    const depth = this.#rows.__depths[index]!;
    row.style.setProperty("--depth", String(depth));
    row.ariaLevel = String(depth + 1);
    row.ariaExpanded = this.__childrenOf(node).length > 0 ? String(this.isExpanded(node)) : null;
    this.__describeRow(row, node);
  }

  /** Lets derived classes mark a row with more about its node. */
  protected __describeRow(_row: HTMLElement, _node: TreeNode): void {}

  #drawAbove(): void {
    const index = this.#indexOfAbove();
    const record = index === undefined ? undefined : this.#rows.getAt(index);
    render(
      record ? html`<div class="x-row" data-index=${index!}>${this.__drawRow(record)}</div>` : nothing,
      this.#above,
    );
    const row = this.#above.firstElementChild as HTMLElement | null;
    if (row) this.#describe(row, index!);
  }

  /** The row of the parent of the first visible node, if that parent is out of sight. */
  #indexOfAbove(): number | undefined {
    const height = this.getItemHeight();
    const top = this.viewElement.scrollTop;
    if (!height || top <= 0) return undefined;
    const index = this.#rows.indexAbove(Math.floor(top / height) + 1);
    return index !== undefined && index * height < top ? index : undefined;
  }

  #tapAbove({ target }: MouseEvent): void {
    const index = Number((target as HTMLElement).closest<HTMLElement>(".x-row")?.dataset["index"]);
    const node = this.#rows.__nodes[index];
    if (!node) return;
    if ((target as HTMLElement).closest(".x-expander")) this.collapseNode(node);
    else this.selectNode(node);
  }

  protected __drawRow(record: Model): TemplateResult {
    const { node } = record as NodeRecord;
    const state = this.__childrenOf(node).length === 0 ? "leaf" : this.isExpanded(node) ? "open" : "closed";
    return html`<span class="x-expander" data-state=${state}></span>
      ${
        node.checked === undefined
          ? nothing
          : html`<input type="checkbox" class="x-check x-tree-check" tabindex="-1" aria-label="✓" .checked=${node.checked} />`
      }
      ${this.__drawIcon(node)}
      <span class="x-tree-text">${this.__textOf(node)}</span>`;
  }

  protected __drawIcon({ icon }: TreeNode): TemplateResult | typeof nothing {
    return icon ? html`<span class="x-tree-icon ${icon}"></span>` : nothing;
  }

  protected __textOf(node: TreeNode): unknown {
    return node.text ?? "";
  }
}
