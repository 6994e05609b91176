import type { FilterExpression } from "#modules/com.tarvonel.client.asterwell.offline.model/src/configuration/explorer-configuration";
import type { NodeType, StoredRecord } from "#modules/com.tarvonel.client.asterwell.offline.model/src/records";
import type { Values } from "#modules/com.tarvonel.client.asterwell.offline.model/src/requests";
import { Container } from "#toolkit/toolkit";
import type { ScreenOptions } from "../screen.ts";
import type { TreeChanges } from "./changes.ts";
import type { InstalledBase } from "./installed-base.ts";
import type { IBNode } from "./node.ts";
import { isNodeFilter, type NodeView } from "./node-view.ts";
import type { TransientFilter, TreeFilters } from "./tree-filters.ts";
import type { TreeHead } from "./tree-head.ts";

/** The tree's methods for other modules and an office's own code. */
export abstract class TreeMembers extends Container<ScreenOptions> {
  abstract readonly installedBase: InstalledBase;
  abstract readonly __changes: TreeChanges;
  abstract readonly __head: TreeHead;
  abstract readonly filters: TreeFilters;
  abstract readonly view: NodeView;

  abstract refreshContent(): void;

  /** The view that draws the nodes. */
  getTree(): NodeView {
    return this.view;
  }

  getTreeDataById(): Record<string, IBNode> {
    return this.installedBase.byId;
  }

  toggleOptions(): void {
    this.filters.setHidden(!this.filters.isHidden());
    this.__head.showFilters(this.filters);
  }

  getOptionsPanel(): Container {
    return this.filters;
  }

  /** The conditions of the office's ticked filters. */
  getFilterExpressions(): FilterExpression[] {
    return this.filters.__expressions;
  }

  getTransientFilters(): TransientFilter[] {
    return this.filters.__orders;
  }

  deleteTransientFilters(): void {
    this.filters.removeOrders();
    this.refreshContent();
  }

  /** Hides places ("loc"), swapped machines ("swap") or, given a work order's number, everything but its machines. */
  hideNodes(filter: string): void {
    this.#narrow(filter, true);
  }

  showNodes(filter: string): void {
    this.#narrow(filter, false);
  }

  enableNodeFilter(filter: string): void {
    this.#narrow(filter, true);
  }

  disableNodeFilter(filter: string): void {
    this.#narrow(filter, false);
  }

  #narrow(filter: string, isNarrowed: boolean): void {
    const order = this.filters.__orders.find((each) => each.getAlias() === filter);
    order?.setChecked(isNarrowed);
    if (isNodeFilter(filter)) this.view.hideKind(filter, isNarrowed);
    this.__lockAccount();
  }

  enableAccountsMenuBarButton(): void {
    this.__head.lockAccount(false);
  }

  disableAccountsMenuBarButton(): void {
    this.__head.lockAccount(true);
  }

  /** All machines of a work order belong to one customer, so no other one can be chosen meanwhile. */
  protected __lockAccount(): void {
    this.__head.lockAccount(this.filters.shownAlone !== undefined || this.view.hidesKinds);
  }

  /** Adds a machine for each product, or one place. */
  async addToTree(products: readonly Values[], parent: IBNode, nodeType: NodeType): Promise<void> {
    if (nodeType === "IB") await this.__changes.addMachines(products, parent);
    else if (nodeType !== "ACCOUNT") await this.__changes.addPlace(nodeType, parent);
  }

  /** Shows a copy that has already been stored, next to its original. */
  async addClonedToTree(copy: StoredRecord, original: IBNode, _nodeType: "IB", cascade: boolean): Promise<void> {
    return this.__changes.showCopy(copy, original, cascade);
  }

  async deleteFromTree(node: IBNode): Promise<void> {
    return this.__changes.delete(node);
  }

  updateRecordName(recordId: string, name: string): void {
    this.installedBase.rename(recordId, name);
  }

  /** Marks the record on the page while the rules object to it. */
  updateRecordWithErrorStar(recordId: string, name: string): void {
    if (name) this.updateRecordName(recordId, name); // a record without a name keeps its label
    this.installedBase.markDisputed(recordId);
  }

  /** Marks a record that lacks a required value, and all nodes above it, or removes the mark. */
  setTreeNodeTransient(recordId: string, isTransient = true): void {
    this.installedBase.mark(recordId, isTransient);
  }
}
