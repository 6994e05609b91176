/** The items that can be created, in the form that lists show. */
import { BaseObject } from "#lib/api";
import { KLOR } from "#lib/utils";
import type { RecentProcess } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxcreatedeliveryoperations";
import type { CreateProcess } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxcreateutils";
import type { DeliveryEngineImpl } from "./delivery-engine.ts";

export interface RecentItem {
  id: string;
  name: "";
  title: unknown;
  desc: unknown;
}

/**
 * Narrows both texts to strings, which recent items don't promise.
 */
export interface CreateItem extends RecentItem {
  title: string;
  desc: string;
  /** The table of the new record. */
  object: { name: string; label: string };
}

export class CreateMetaModel extends BaseObject {
  /**
   * This outer object stays the same and only its array is exchanged. Whoever keeps the result of
   * `getData` sees later loads, but whoever keeps the array itself goes on seeing the old list.
   */
  readonly #data: { dpx_processes: CreateItem[] } = { dpx_processes: [] };
  readonly #recents: CreateRecentsModel;

  constructor(readonly engine: DeliveryEngineImpl) {
    super();
    this.#recents = CreateRecentsModel.create(engine);
  }

  /**
   * Replaces the earlier list, and false empties it. A process named "Visit" becomes an item with
   * the title "Visit", while the item's own `name` stays empty.
   */
  processData(processes: CreateProcess[] | false): void {
    this.#data.dpx_processes = (processes || []).map(({ id, name, description, objectName, objectLabel }) => ({
      id,
      name: "",
      title: name,
      desc: description,
      object: { name: objectName, label: objectLabel },
    }));
  }

  getData(): { dpx_processes: CreateItem[] } {
    return this.#data;
  }

  /**
   * Built anew at each call. If two items share an id, the later one wins.
   */
  getDataAsLookupHash(): Record<string, CreateItem> {
    return Object.fromEntries(this.#data.dpx_processes.map((item) => [item.id, item]));
  }

  getRecents(): CreateRecentsModel {
    return this.#recents;
  }
}

/** The items that the technician has chosen recently. */
export class CreateRecentsModel extends BaseObject {
  readonly #data: { dpx_processes: RecentItem[] } = { dpx_processes: [] };

  constructor(readonly engine: DeliveryEngineImpl) {
    super();
  }

  /**
   * Adds to the list instead of replacing it: calls with 3 and then 2 processes leave 5 items, in
   * order of arrival.
   */
  processData(processes: RecentProcess[]): void {
    const items = processes.map(({ id, title, desc }): RecentItem => ({ id, name: "", title, desc }));
    this.#data.dpx_processes.push(...items);
  }

  getData(): { dpx_processes: RecentItem[] } {
    return this.#data;
  }
}

const engine = KLOR.Package("com.tarvonel.client.dpxcreatedelivery.engine");
engine.Class("CreateMetaModel", CreateMetaModel);
engine.Class("CreateRecentsModel", CreateRecentsModel);
