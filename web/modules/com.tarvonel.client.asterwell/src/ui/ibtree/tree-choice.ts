import { currentIdOf } from "#modules/com.tarvonel.client.asterwell.offline.model/src/edits/change-log";
import { ask } from "#modules/com.tarvonel.client.asterwell.offline.model/src/event-bus";
import { objectOf } from "#modules/com.tarvonel.client.asterwell.offline.model/src/records";
import { hasKeyboard } from "#modules/com.tarvonel.client.asterwell.ui.components/src/widgets";
import { translate } from "#modules/com.tarvonel.client.asterwell.utils/src/translation";
import { isLocalId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import type { NodeRecord } from "#toolkit/toolkit";
import { application } from "../screen.ts";
import type { IBTree } from "./ib-tree.ts";
import type { IBNode } from "./node.ts";
import type { NodeView } from "./node-view.ts";
import type { TreeReader } from "./tree-reader.ts";

/** What is to be chosen as soon as the tree is there: the first place, or the first of these records that the tree shows. */
export type Wish = "first place" | Wanted;

interface Wanted {
  recordIds: readonly string[];
  /** The technician comes from a record that names them, and hears when some aren't here. */
  tellsOfMissing?: boolean;
}

/** What is chosen in the tree, and how that outlives another tree in its place. */
export class TreeChoice {
  /** Nothing until the first choice, and after the chosen record has gone. A node is as it was when it was read last. */
  #chosen?: IBNode | "customer";
  /** Stays until a tree has been read to its end. */
  #wish?: Wish;

  constructor(
    private readonly tree: IBTree,
    private readonly view: NodeView,
    private readonly reader: TreeReader,
  ) {
    view.on("select", (_: NodeView, { node }: NodeRecord) => this.#choose(node as IBNode));
  }

  get node(): IBNode | undefined {
    return this.#chosen === "customer" ? undefined : this.#chosen;
  }

  #choose(node: IBNode): void {
    if (node.id === this.node?.id) return;
    this.#chosen = node;
    this.tree.fire("node_selected", node);
  }

  /** From now on actions are meant for the customer: a location would take up their next one. */
  chooseCustomer(): void {
    this.#forget();
    this.#chosen = "customer";
  }

  #forget(): void {
    this.#chosen = undefined;
    this.view.deselectAll(true);
    this.tree.fire("reset");
  }

  wishFor(wish: Wish): void {
    this.#wish = wish;
  }

  /** A sync leads nobody away from where they are or are going. */
  followSync(): void {
    if (!this.#chosen) this.#wish ??= "first place";
  }

  /** The tree is there. `isLatest` tells whether no other one is being read by now, which would choose. */
  async settle(isLatest: () => boolean, { wasOpen, isAfterSync }: Record<"wasOpen" | "isAfterSync", boolean>) {
    if (this.#wish === undefined) return this.#keep(wasOpen, isAfterSync);
    const wanted = this.#wish === "first place" ? undefined : this.#wish;
    const { found, missing } = await this.#find(wanted?.recordIds ?? []);
    if (!isLatest()) return;
    this.#wish = undefined;
    const node = wanted ? found[0] : this.tree.installedBase.top[0];
    if (node) this.#show(node);
    else this.#forget();
    if (found[0]) {
      this.view.expandNode(found[0]); // one sees where it is, and what is in it
      this.view.centerChoice();
    }
    // what was added to an order's machines may have been deleted since
    const isMissed = found.length > 0 ? !missing.every(isLocalId) : missing.length > 0;
    const isFiltered = this.tree.getFilterExpressions().length > 0; // by the technician, who sees why it is missing
    if (wanted?.tellsOfMissing && isMissed && !isFiltered)
      application().showQuickMessage("info", translate("GRLENS001_TAG046"));
  }

  async #find(recordIds: readonly string[]): Promise<{ found: IBNode[]; missing: string[] }> {
    const found: IBNode[] = [];
    const missing: string[] = [];
    for (const id of recordIds) {
      const node = await this.reader.find(id);
      if (node && this.view.uncoverNode(node)) found.push(node);
      else missing.push(id);
    }
    return { found, missing };
  }

  #show(node: IBNode): void {
    this.view.selectNode(node);
    const { activeElement } = document;
    const isFree = hasKeyboard() && activeElement === document.body; // the explorer has just opened
    if (isFree || this.view.element.contains(activeElement)) this.view.focusChoice();
  }

  async #keep(wasOpen: boolean, isAfterSync: boolean): Promise<void> {
    const chosen = this.node;
    if (!chosen) return;
    const node = await this.reader.find(currentIdOf(chosen.id));
    if (node) {
      this.#chosen = node;
      if (wasOpen) this.view.uncoverNode(node); // the office may have moved it
      this.view.markNode(node);
      if (isAfterSync) this.tree.fire("node_selected", node);
      return;
    }
    // a filter may hide it now, or it be another customer's: no sync takes away what somebody may be typing into
    if (isAfterSync && (await isOnDevice(chosen))) this.tree.fire("node_selected", chosen);
    else this.#forget();
  }
}

async function isOnDevice({ id, nodeType }: IBNode): Promise<boolean> {
  return (await ask("ASTERWELL.GET_PAGEDATA", { objectName: objectOf(nodeType), id })) !== undefined;
}
