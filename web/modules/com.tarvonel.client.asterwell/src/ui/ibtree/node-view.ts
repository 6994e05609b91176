import { html, nothing, type TemplateResult } from "lit-html";
import { changeLog } from "#modules/com.tarvonel.client.asterwell.offline.model/src/edits/change-log";
import { translateWords } from "#modules/com.tarvonel.client.asterwell.utils/src/translation";
import type { Defaults, Model, NodeRecord, TreeNode, TreeOptions } from "#toolkit/toolkit";
import type { InstalledBase } from "./installed-base.ts";
import { MovableTree } from "./movable-tree.ts";
import type { IBNode } from "./node.ts";
import { canMove } from "./places.ts";

interface NodeViewOptions extends TreeOptions {
  installedBase: InstalledBase;
}

/** A placeholder for a machine's parts until they have been read. */
interface Waiting extends TreeNode {
  nodeType: "LOADING";
}

/** The kinds of nodes that other modules can hide, by name. */
const NODE_FILTERS = {
  loc: ({ nodeType }: IBNode) => nodeType === "LOCATION" || nodeType === "SUBLOCATION",
  swap: ({ isSwapped }: IBNode) => isSwapped === true,
};

type NodeFilter = keyof typeof NODE_FILTERS;

export function isNodeFilter(name: string): name is NodeFilter {
  return Object.hasOwn(NODE_FILTERS, name);
}

/** Draws the installed base, or only the parts of it that belong to a few records. */
export class NodeView extends MovableTree<NodeViewOptions> {
  static override readonly options: Defaults<NodeView> = {
    ...MovableTree.options,
    itemHeight: 48,
    aboveCls: "explorer-above",
  };

  readonly installedBase!: InstalledBase;
  readonly #waiting = new WeakMap<TreeNode, Waiting>();
  readonly #missingPictures = new Set<string>();
  readonly #nodeFilters = new Set<NodeFilter>();
  #wanted?: ReadonlySet<string>;
  /** The nodes above the wanted records, which are shown as well. */
  #aboveWanted = new Set<string>();

  override initialize(): void {
    super.initialize();
    const { __lifetime: signal } = this;
    matchMedia("(orientation: portrait)").addEventListener("change", () => this.centerChoice(), { signal });
  }

  /**
   * Shows only these records, with everything above and below them. A sync may have changed their ids. Without any, everything
   * is shown.
   */
  narrowTo(recordIds?: string[]): void {
    this.#wanted = recordIds && new Set(recordIds.flatMap(changeLog().allIdsOf));
    this.showNodes();
  }

  /** Nodes inside a hidden place are shown in its stead. A machine that was swapped is hidden with all of its parts. */
  hideKind(filter: NodeFilter, isHidden: boolean): void {
    if (isHidden) this.#nodeFilters.add(filter);
    else this.#nodeFilters.delete(filter);
    this.showNodes();
  }

  get hidesKinds(): boolean {
    return this.#nodeFilters.size > 0;
  }

  /** Whether the chosen node is among the rows, so that no node above it is closed. */
  get isChoiceOpen(): boolean {
    const [chosen] = this.getSelections();
    return chosen !== undefined && this.getStore()!.indexOf(chosen) >= 0;
  }

  /** Replaces the rows, and scrolls to the chosen node if that moves it out of sight. */
  keepChoiceInSight(showOthers: () => void): void {
    const wasInSight = this.#isChoiceInSight;
    showOthers();
    if (wasInSight && !this.#isChoiceInSight) this.centerChoice();
  }

  get #isChoiceInSight(): boolean {
    const [chosen] = this.getSelections();
    const top = chosen ? this.getStore()!.indexOf(chosen) * this.getItemHeight()! : -1;
    const { scrollTop, clientHeight } = this.viewElement;
    return top >= scrollTop && top < scrollTop + clientHeight;
  }

  /** Scrolls so that the chosen node and the nodes in it can be seen. */
  centerChoice(): void {
    const [chosen] = this.getSelections();
    if (chosen && this.isChoiceOpen) this.__showRow(this.getStore()!.indexOf(chosen), "center");
  }

  /** Focuses the chosen node, so that the arrow keys continue from there. */
  focusChoice(): void {
    const [chosen] = this.getSelections();
    if (chosen) this.focusRow(this.getStore()!.indexOf(chosen));
  }

  override showNodes(): void {
    const wanted = [...(this.#wanted ?? [])].flatMap((id) => this.installedBase.find(id) ?? []);
    this.#aboveWanted = new Set(wanted.flatMap((node) => this.installedBase.above(node)).map(({ id }) => id));
    super.showNodes();
  }

  protected override __childrenOf(node?: IBNode): TreeNode[] {
    const children = this.#allIn(node);
    if (!this.hidesKinds) return children;
    const isHidden = (child: TreeNode) => [...this.#nodeFilters].some((name) => NODE_FILTERS[name](child as IBNode));
    return children.flatMap((child) => {
      if (!isHidden(child)) return child;
      return (child as IBNode).isSwapped ? [] : this.__childrenOf(child as IBNode);
    });
  }

  #allIn(node?: IBNode): TreeNode[] {
    const children = node ? (node.children ?? []) : this.installedBase.top;
    if (this.#isNarrowedAt(node))
      return children.filter(({ id }) => this.#wanted!.has(id) || this.#aboveWanted.has(id));
    return node?.hasUnreadParts ? [this.#waitingFor(node), ...children] : children;
  }

  #isNarrowedAt(node?: IBNode): boolean {
    if (!this.#wanted) return false;
    if (!node) return true;
    const isPartOfWanted = () => this.installedBase.pathOf(node).some(({ id }) => this.#wanted!.has(id));
    return this.#aboveWanted.has(node.id) && !isPartOfWanted();
  }

  #waitingFor(node: TreeNode): Waiting {
    const waiting = this.#waiting.get(node) ?? { text: translateWords("Please wait"), nodeType: "LOADING" };
    this.#waiting.set(node, waiting);
    return waiting;
  }

  protected override __canTake(target: TreeNode, node: TreeNode): boolean {
    const { installedBase } = this;
    const carried = installedBase.find((node as IBNode).id); // a sync may have changed its id, or removed it
    return carried !== undefined && canMove(installedBase.pathOf(carried), installedBase.pathOf(target as IBNode));
  }

  protected override __describeRow(row: HTMLElement, node: TreeNode): void {
    row.dataset["kind"] = (node as IBNode).nodeType;
  }

  /** The placeholder for unread parts can't be chosen. */
  override doItemSelect(record: Model): void {
    if ((record as NodeRecord).node.id !== undefined) super.doItemSelect(record);
  }

  protected override __drawIcon(node: TreeNode): TemplateResult {
    const { picture } = node as IBNode;
    if (!picture || this.#missingPictures.has(picture)) return html`<span class="x-tree-icon"></span>`;
    return html`<img class="x-tree-icon" alt="" src=${picture} @error=${() => this.#dropPicture(picture)} />`;
  }

  /** If the device doesn't have a picture, the icon for the kind of node is shown. */
  #dropPicture(picture: string): void {
    this.#missingPictures.add(picture);
    this.__draw();
  }

  protected override __textOf(node: TreeNode): unknown {
    return this.installedBase.isMarked(node as IBNode) ? `${node.text}*` : node.text;
  }

  protected override __drawRow(record: Model): TemplateResult {
    const isIncomplete = this.installedBase.isIncomplete((record as NodeRecord).node as IBNode);
    const sign = isIncomplete ? html`<span class="x-sign icon-warning" aria-hidden="true"></span>` : nothing;
    return html`${super.__drawRow(record)}${sign}`;
  }
}
