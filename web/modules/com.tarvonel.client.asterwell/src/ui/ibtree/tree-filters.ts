import { KLOR } from "#lib/utils";
import type {
  FilterExpression,
  TreeFilter,
} from "#modules/com.tarvonel.client.asterwell.offline.model/src/configuration/explorer-configuration";
import { CheckField, Container, type Defaults } from "#toolkit/toolkit";

interface ConfiguredFilter {
  filter: TreeFilter;
  box: CheckField;
}

/** A work order's machines, including those that the technician has added since, and their customer. */
export interface OrderMachines {
  accountId: string;
  recordIds: string[];
}

/** Shows only the machines of a work order. Its label is the order's number. */
export class TransientFilter {
  constructor(
    readonly box: CheckField,
    public machines: OrderMachines,
  ) {}

  getAlias(): string {
    return this.box.getLabel() ?? "";
  }

  isChecked(): boolean {
    return this.box.isChecked();
  }

  setChecked(isChecked = true): void {
    this.box.setChecked(isChecked);
  }
}

/** On a small phone, or one held sideways, the tree needs all the room. The filter button still shows that a filter is on. */
const LOW = "(max-height: 480px), (max-height: 700px) and (orientation: portrait)";

/**
 * Everything that narrows the tree: the office's filters, which can be combined, and one for each work order from which the
 * explorer was opened. Only one of these can be ticked at a time. Fires "change" when the technician ticks a filter, or when
 * the office has changed one that is on.
 */
export class TreeFilters extends Container {
  static override readonly options: Defaults<TreeFilters> = {
    ...Container.options,
    cls: "explorer-filters",
    hidden: true,
  };

  #configured: ConfiguredFilter[] = [];
  __orders: TransientFilter[] = [];

  /** The conditions of the office's ticked filters. */
  get __expressions(): FilterExpression[] {
    return this.#configured.filter(({ box }) => box.isChecked()).flatMap(({ filter }) => filter.expression ?? []);
  }

  /** The only machines to show, if a work order's filter is ticked. */
  get shownAlone(): OrderMachines | undefined {
    return this.__orders.find((order) => order.isChecked())?.machines;
  }

  get isTicked(): boolean {
    return this.__expressions.length > 0 || this.shownAlone !== undefined;
  }

  /** Offers the office's filters. Those with the same name as before keep their ticks. */
  __offer(filters: TreeFilter[] = [], saved: Record<string, boolean> = {}): void {
    const before = JSON.stringify(this.__expressions);
    const ticks = Object.fromEntries(this.#configured.map(({ filter, box }) => [filter.name, box.isChecked()]));
    for (const { box } of this.#configured) this.remove(box);
    this.#configured = filters.map((filter) => ({
      filter,
      box: this.#createBox(filter.name, ticks[filter.name] ?? saved[filter.name] ?? false),
    }));
    const boxes = this.#configured.map(({ box }) => box);
    this.insert(0, boxes);
    if (JSON.stringify(this.__expressions) !== before) this.fire("change", this);
  }

  /** Ticks the filter of a work order, by the order's number. Creates the filter if it doesn't exist yet. */
  tickOrder(name: string, machines: OrderMachines): void {
    let order = this.__orders.find((each) => each.getAlias() === name);
    if (order) order.machines = machines;
    else {
      order = new TransientFilter(this.#createBox(name, false), machines);
      order.box.addCls("explorer-order");
      this.__orders.push(order);
      this.add(order.box);
      if (!matchMedia(LOW).matches) this.show();
    }
    this.#tickOnly(order.box);
  }

  /** Fires no "change", since the technician hasn't tapped these boxes. */
  #tickOnly(order?: CheckField): void {
    for (const { box } of this.__orders) box.quietly(() => box.setChecked(box === order));
  }

  /** Unticks all filters, so that the technician sees everything. */
  clear(): void {
    this.#tickOnly();
    for (const { box } of this.#configured) box.quietly(() => box.uncheck());
  }

  removeOrders(): void {
    if (this.__orders.length > 0) this.hide(); // the filters of work orders had opened the panel
    for (const { box } of this.__orders) this.remove(box);
    this.__orders = [];
  }

  #createBox(label: string, checked: boolean): CheckField {
    const box = CheckField.create({ label, checked, labelAlign: "right", width: "100%" });
    box.on("change", () => {
      if (box.isChecked() && this.__orders.some((order) => order.box === box)) this.#tickOnly(box);
      this.fire("change", this);
    });
    return box;
  }
}

KLOR.Package("com.tarvonel.client.asterwell.ibtree").Class("TransientFilter", TransientFilter);
