import type { FilterExpression } from "#modules/com.tarvonel.client.asterwell.offline.model/src/configuration/explorer-configuration";
import { ask } from "#modules/com.tarvonel.client.asterwell.offline.model/src/event-bus";
import {
  type NodeType,
  objectOf,
  type StoredRecord,
} from "#modules/com.tarvonel.client.asterwell.offline.model/src/records";
import type { TreeRecords } from "#modules/com.tarvonel.client.asterwell.offline.model/src/requests";
import { treeFields } from "#modules/com.tarvonel.client.asterwell.offline.model/src/tree/hidden-fields";
import type { InstalledBase } from "./installed-base.ts";
import { type IBNode, nodeOf } from "./node.ts";
import { plantTree } from "./plant-tree.ts";
import { ProductPictures } from "./product-pictures.ts";

interface Surroundings {
  isOpen(node: IBNode): boolean;
  /** Conditions that machines must meet to be shown. */
  filters(): FilterExpression[];
}

const NOTHING: TreeRecords = { ibs: [], accounts: [], locations: [], sublocations: [], templates: {}, transients: [] };

/** Reads records for the tree: first places and topmost machines, and a machine's parts when it is opened. */
export class TreeReader {
  #pictures?: ProductPictures;
  readonly #onTheirWay = new Map<IBNode, Promise<void>>();

  constructor(
    private readonly installedBase: InstalledBase,
    private readonly surroundings: Surroundings,
  ) {}

  /** Reads a customer's tree without showing it. */
  async read(accountId?: string): Promise<{ top: IBNode[]; records: TreeRecords }> {
    const filters = this.surroundings.filters();
    const fields = treeFields(objectOf("IB")); // there may be thousands of machines with hundreds of fields
    const records = accountId ? await ask("ASTERWELL.GET_TOP_LEVEL_IBS", { accountId, filters, fields }) : NOTHING;
    const pictures = await ProductPictures.of(records);
    this.#pictures = pictures;
    const top = plantTree(records, pictures);
    await this.#fillOpen(top);
    return { top, records };
  }

  /** Reads the parts of machines that are open, so that these stay open. */
  async #fillOpen(nodes: IBNode[], above: readonly string[] = []): Promise<void> {
    await Promise.all(
      nodes.map(async (node) => {
        if (node.hasUnreadParts && this.surroundings.isOpen(node)) {
          node.children = await this.#readParts(node, above);
          node.hasUnreadParts = false;
        } else if (node.children.length > 0) await this.#fillOpen(node.children);
      }),
    );
  }

  /** Leaves out the machine itself and those above it, in case a record says that it is part of itself. */
  async #readParts({ id }: IBNode, above: readonly string[] = []): Promise<IBNode[]> {
    const path = [...above, id];
    const [filters, fields] = [this.surroundings.filters(), treeFields(objectOf("IB"))];
    const found = await ask("ASTERWELL.GET_MORE_IBS", { parentIBId: id, filters, fields });
    const parts = found.filter(({ Id }) => !path.includes(Id)).map((row) => this.nodeFor(row, "IB"));
    await this.#fillOpen(parts, path);
    return parts;
  }

  /** Makes a node for a record that is added to the current tree. */
  nodeFor(record: StoredRecord, nodeType: NodeType): IBNode {
    return { ...nodeOf(record, nodeType), picture: this.#pictures?.find(record) };
  }

  /** Reads a machine's parts and adds them below it, unless that has been done already. */
  async fill(machine: IBNode): Promise<void> {
    if (!machine.hasUnreadParts) return;
    const filling = this.#onTheirWay.get(machine) ?? this.#fill(machine);
    this.#onTheirWay.set(machine, filling);
    await filling;
  }

  async #fill(machine: IBNode): Promise<void> {
    try {
      const parts = await this.#readParts(machine);
      machine.hasUnreadParts = false;
      if (this.installedBase.find(machine.id) !== machine) return; // the tree has been replaced meanwhile
      const missing = parts.filter(({ id }) => !this.installedBase.find(id)); // new parts may be in the tree already
      this.installedBase.insert(missing, machine.id, 0);
      this.installedBase.fire("loaded", machine.id);
    } finally {
      this.#onTheirWay.delete(machine);
    }
  }

  /** Finds a record, even below machines that haven't been opened yet. */
  async find(recordId: string): Promise<IBNode | undefined> {
    const known = this.installedBase.find(recordId);
    if (known) return known;
    const chain = await ask("ASTERWELL.GET_ALL_PARENT_IBS", { record: { Id: recordId } });
    for (const { ids } of chain.slice(1).reverse()) {
      const machine = this.installedBase.find(ids);
      if (machine) await this.fill(machine); // if machines are part of each other, any of them may be the one at the top
    }
    return this.installedBase.find(recordId);
  }

  /** Reads machines that haven't been opened yet if they have incomplete parts, so that the tree can mark them. */
  async findIncomplete(): Promise<void> {
    for (const id of this.installedBase.unseen) await this.find(id);
  }
}
