import { KLOR } from "#lib/utils";
import type {
  FilterExpression,
  TreeFilter,
} from "#modules/com.tarvonel.client.asterwell.offline.model/src/configuration/explorer-configuration";
import { CheckField, Container, type ContainerOptions } from "#toolkit/toolkit";
import type { LaunchMessage } from "../../launch-message.ts";

interface ConfiguredFilter {
  filter: TreeFilter;
  box: CheckField;
}

/** Shows the machines of a work order alone. Bears the order's number. */
export class TransientFilter {
  constructor(
    readonly box: CheckField,
    public message: LaunchMessage,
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

/** On a small phone, or one that is held sideways, the tree needs all the room. The filter's button says that one holds. */
const LOW = "(max-height: 480px), (max-height: 700px) and (orientation: portrait)";

/**
 * What narrows the tree: filters of the office, which hold together, and those of the work orders from which the explorer was
 * opened, of which one holds at a time. Fires "change" when the technician ticks another one, or the office has changed one.
 */
export class TreeFilters extends Container {
  static override readonly options: ContainerOptions & Record<string, unknown> = {
    cls: "explorer-filters",
    hidden: true,
  };

  #configured: ConfiguredFilter[] = [];
  launches: TransientFilter[] = [];

  /** What the ticked filters of the office ask of a machine. */
  get expressions(): FilterExpression[] {
    return this.#configured.filter(({ box }) => box.isChecked()).flatMap(({ filter }) => filter.expression ?? []);
  }

  /** From which work order the machines shown are. */
  get launch(): LaunchMessage | undefined {
    return this.launches.find((launch) => launch.isChecked())?.message;
  }

  get isTicked(): boolean {
    return this.expressions.length > 0 || this.launch !== undefined;
  }

  /** Ticks stay with the names of the filters. */
  offer(filters: TreeFilter[] = [], saved: Record<string, boolean> = {}): void {
    const before = JSON.stringify(this.expressions);
    const ticks = Object.fromEntries(this.#configured.map(({ filter, box }) => [filter.name, box.isChecked()]));
    for (const { box } of this.#configured) this.remove(box);
    this.#configured = filters.map((filter) => ({
      filter,
      box: this.#createBox(filter.name, ticks[filter.name] ?? saved[filter.name] ?? false),
    }));
    const boxes = this.#configured.map(({ box }) => box);
    this.insert(0, boxes);
    if (JSON.stringify(this.expressions) !== before) this.fire("change", this);
  }

  /** Ticks the filter of a work order. The first time it comes to the others. */
  tickLaunch(message: LaunchMessage): void {
    const name = message.sourceRecordName ?? "";
    let launch = this.launches.find((each) => each.getAlias() === name);
    if (launch) launch.message = message;
    else {
      launch = new TransientFilter(this.#createBox(name, false), message);
      launch.box.addCls("explorer-launch");
      this.launches.push(launch);
      this.add(launch.box);
      if (!matchMedia(LOW).matches) this.show();
    }
    this.#tickOnly(launch.box);
  }

  /** Only what the technician ticks is news. */
  #tickOnly(launch?: CheckField): void {
    for (const { box } of this.launches) box.quietly(() => box.setChecked(box === launch));
  }

  /** The technician is to see everything. */
  clear(): void {
    this.#tickOnly();
    for (const { box } of this.#configured) box.quietly(() => box.uncheck());
  }

  removeLaunches(): void {
    if (this.launches.length > 0) this.hide(); // they had opened the strip
    for (const { box } of this.launches) this.remove(box);
    this.launches = [];
  }

  #createBox(label: string, checked: boolean): CheckField {
    const box = CheckField.create({ label, checked, labelAlign: "right", width: "100%" });
    box.on("change", () => {
      if (box.isChecked() && this.launches.some((launch) => launch.box === box)) this.#tickOnly(box);
      this.fire("change", this);
    });
    return box;
  }
}

KLOR.Package("com.tarvonel.client.asterwell.ibtree").Class("TransientFilter", TransientFilter);
