import { withFallback } from "#lib/utils";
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

/** What to choose once the tree has been read: the first place, or the first of these records that the tree shows. */
export type Wish = "first place" | Wanted;

interface Wanted {
  recordIds: readonly string[];
  /** The technician has come from a record that names these, and is told if some of them are missing. */
  tellsOfMissing?: boolean;
}

/** The choice in the tree, which is kept when the tree is replaced. */
export class TreeChoice {
  /** Undefined before the first choice, and after the chosen record is gone. A node is kept as it was last read. */
  #chosen?: IBNode | "customer";
  /** Kept until a tree has been read completely. "anything" means the first place, unless something is chosen by then. */
  #wish?: Wish | "anything";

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

  /** Makes the customer the target of actions. With a location chosen, a new location would be put into that one. */
  chooseCustomer(): void {
    this.forget();
    this.#chosen = "customer";
  }

  /** Called when the chosen node is gone. Actions then apply to the customer. */
  forget(): void {
    this.#chosen = undefined;
    this.view.deselectAll(true);
    this.tree.fire("reset");
  }

  wishFor(wish: Wish): void {
    this.#wish = wish;
  }

  /** Called before the tree is read after a sync, which must not change the technician's choice. */
  followSync(): void {
    this.#wish ??= "anything";
  }

  /**
   * Called when the tree has been read. `isLatest` returns false if another tree is being read meanwhile, which will then make
   * the choice.
   */
  async settle(isLatest: () => boolean, { wasOpen, isAfterSync }: Record<"wasOpen" | "isAfterSync", boolean>) {
    if (this.#wish === "anything" && this.#chosen) this.#wish = undefined;
    if (this.#wish === undefined) return this.#keep(wasOpen, isAfterSync);
    const wanted = typeof this.#wish === "string" ? undefined : this.#wish;
    const { found, missing } = await this.#find(wanted?.recordIds ?? []);
    if (!isLatest()) return;
    this.#wish = undefined;
    const node = wanted ? found[0] : this.tree.installedBase.top[0];
    if (node) this.#show(node);
    else this.forget();
    if (found[0]) {
      this.view.expandNode(found[0]); // shows where the record is, and what is in it
      this.view.centerChoice();
    }
    // new records that were added to a work order's machines may have been deleted since
    const isMissed = found.length > 0 ? !missing.every(isLocalId) : missing.length > 0;
    // set by the technician, who then knows why the record is missing
    const isFiltered = this.tree.getFilterExpressions().length > 0;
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
    const isFree = hasKeyboard() && activeElement === document.body; // true if the explorer has just opened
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
    // the record may be hidden by a filter, or belong to another customer: a sync must not close a page that the technician may
    // be typing on
    if (isAfterSync && (await isOnDevice(chosen))) this.tree.fire("node_selected", chosen);
    else this.forget();
  }
}

/** Whether a sync has left the record on the device. While the device can't be read, nobody should take it for removed. */
export async function isOnDevice({ id, nodeType }: Pick<IBNode, "id" | "nodeType">): Promise<boolean> {
  const found = ask("ASTERWELL.GET_PAGEDATA", { objectName: objectOf(nodeType), id });
  return (await withFallback(found, () => null)) !== undefined;
}
