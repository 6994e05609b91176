import { ask } from "#modules/com.tarvonel.client.asterwell.offline.model/src/event-bus";
import {
  type NodeType,
  objectOf,
  type StoredRecord,
} from "#modules/com.tarvonel.client.asterwell.offline.model/src/records";
import type { Values } from "#modules/com.tarvonel.client.asterwell.offline.model/src/requests";
import { translate, translateWords } from "#modules/com.tarvonel.client.asterwell.utils/src/translation";
import { saving, unsaved } from "../saving.ts";
import { application } from "../screen.ts";
import type { IBTree } from "./ib-tree.ts";
import { newMachines, newPlace, type PlaceType } from "./new-records.ts";
import type { IBNode } from "./node.ts";
import { type Path, placeBelow } from "./places.ts";

export const ADDED_BY_OFFICE = "Only the office can add this.";

/**
 * The technician's changes to the tree. The tree shows a change once it is stored. A sync may replace the tree meanwhile, so
 * nodes are looked up again after each wait.
 */
export class TreeChanges {
  constructor(private readonly tree: IBTree) {}

  /** Adds a machine for each product. */
  addMachines(products: readonly Values[], parent: IBNode): Promise<void> {
    return this.#add("IB", newMachines(products, this.#pathOf(parent), this.tree.meta.accountId), parent);
  }

  addPlace(nodeType: PlaceType, parent: IBNode): Promise<void> {
    return this.#add(nodeType, [newPlace(nodeType, this.#pathOf(parent), this.tree.meta.accountId)], parent);
  }

  #add(nodeType: NodeType, records: Values[], parent: IBNode): Promise<void> {
    const request = ask("ASTERWELL.CREATE_RECORDS", { objectName: objectOf(nodeType), records });
    return saving(request, async (created) => {
      if (created.length === 0) return tellOfOffice(records.map(({ Name }) => Name).join(", "), ADDED_BY_OFFICE);
      const nodes = created.map((record) => this.tree.nodeFor(record, nodeType));
      await this.#putBelow(parent, nodes);
      if (nodes[0]) await this.tree.selectTreeNode(nodes[0].id);
    });
  }

  /** Puts a copy that has been stored beside its machine, with all of its parts if these were copied, too. */
  async showCopy(copy: StoredRecord, machine: IBNode, cascade: boolean): Promise<void> {
    const original = this.#find(machine.id);
    if (!original) return;
    const { children, hasUnreadParts, parentId } = original;
    const node = {
      ...this.tree.nodeFor(copy, "IB"),
      hasUnreadParts: cascade && (hasUnreadParts || children.length > 0),
    };
    const siblings = this.#find(parentId)?.children ?? this.tree.installedBase.top;
    this.#show([node], parentId, siblings.indexOf(original) + 1);
    await this.tree.selectCopy(node, original);
    await this.tree.markIncomplete();
  }

  /** Deletes a node with everything below it, if the org has none of these records. */
  delete({ id, nodeType }: IBNode): Promise<void> {
    return saving(ask("ASTERWELL.DELETE_RECORDS", { node: { id, nodeType } }), async (isDeleted) => {
      if (!isDeleted) return application().showQuickMessage("error", translate("GRLENS001_TAG045"));
      const { installedBase } = this.tree;
      const node = this.#find(id);
      this.tree.fire("node_deleted", id);
      if (node) installedBase.remove(node);
      const parent = this.#find(node?.parentId);
      // a filter may hide any of them
      for (const next of [parent ?? [], installedBase.top].flat()) if (await this.tree.selectTreeNode(next.id)) return;
      this.tree.__choice.forget();
    });
  }

  /** Moves a node. Everything below a machine moves with it. */
  move({ id, nodeType, text }: IBNode, target: IBNode): Promise<void> {
    const place = nodeType === "IB" ? placeBelow(this.#pathOf(target)) : { Parent: target.id };
    const question = { objectName: objectOf(nodeType), record: { Id: id, ...place } };
    return saving(ask("ASTERWELL.UPDATE_IB_HIERARCHY", question), async (isMoved) => {
      if (!isMoved) return tellOfOffice(text, "Only the office can move this.");
      const node = this.#find(id);
      if (!node) return;
      await this.#putBelow(target, [node]);
      const selected = this.tree.getSelectedNode();
      if (selected && this.#pathOf(selected).includes(node)) this.tree.fire("node_selected", selected);
    });
  }

  async #putBelow({ id, nodeType }: IBNode, nodes: IBNode[]): Promise<void> {
    if (nodeType === "ACCOUNT") return this.#show(nodes);
    const unread = this.#find(id);
    if (unread) await this.tree.loadParts(unread);
    const parent = this.#find(id);
    if (parent) this.#show(nodes, parent.id);
  }

  #show(nodes: IBNode[], parentId?: string, position?: number): void {
    this.tree.installedBase.insert(nodes, parentId, position);
    this.tree.showAlso(nodes.map(({ id }) => id));
  }

  #pathOf(known: IBNode): Path {
    return this.tree.installedBase.pathOf(this.#find(known.id) ?? known);
  }

  #find(id?: string): IBNode | undefined {
    return this.tree.installedBase.find(id);
  }
}

/** Tells the technician that a change wasn't saved, since only the office may make it. */
export function tellOfOffice(name: string, rule: string): void {
  application().showQuickMessage("error", [unsaved(name), translateWords(rule)].join("\n"));
}
