import { html, type TemplateResult } from "lit-html";
import type { Component } from "../core/component.ts";
import type { Accessors, Defaults } from "../core/configurable.ts";
import type { ItemSettings } from "../core/container.ts";
import { create } from "../core/registry.ts";
import type { Model } from "../data/model.ts";
import { compareValues } from "../data/store.ts";
import { createIndexBar } from "./index-bar.ts";
import { RecordView, type RecordViewOptions } from "./record-view.ts";
import { fill, type Template } from "./template.ts";

export interface ListOptions extends RecordViewOptions {
  itemTpl?: Template;
  /** Shows an arrow at the end of each row; a tap on it fires "disclose" (list, record, row element). */
  onItemDisclosure?: boolean;
  /** The field whose value false means that a record's row has no arrow. */
  disclosureProperty?: string;
  /** Makes each row a component of the type `defaultType`, which follows its record. */
  useComponents?: boolean;
  defaultType?: string;
  itemConfig?: ItemSettings | null;
  /** Puts a heading above each group of the store. */
  grouped?: boolean;
  /** Shows the alphabet at the edge of a sorted list. A letter leads to its rows. */
  indexBar?: boolean;
}

/** A component that shows a record. */
export type RecordRow = Component & { setRecord?(record: Model): void };

/** Records one below the other, drawn from a template or as components. */
export interface List<Options extends ListOptions = ListOptions>
  extends Accessors<Omit<ListOptions, keyof RecordViewOptions>> {
  readonly __settings: Options;
}
export class List<Options extends ListOptions = ListOptions> extends RecordView<Options> {
  static override readonly options: Defaults<List> = {
    ...RecordView.options,
    onItemDisclosure: true,
    disclosureProperty: "disclosure",
    useComponents: false,
    defaultType: undefined,
    itemConfig: null,
    grouped: false,
    indexBar: false,
    itemTpl: "<div>{text}</div>",
  };

  readonly #rows = new Map<Model, RecordRow>();
  #indexBar?: HTMLElement;

  override initialize(): void {
    this.element.classList.add("x-list");
    this.__bodyElement.role = "listbox";
    if (!this.getDisableSelection()) this.__bodyElement.ariaMultiSelectable = String(this.getMode() !== "SINGLE");
    super.initialize();
  }

  protected override __initializeRows(): void {
    this.__bodyElement.addEventListener("click", (event) => this.#disclose(event), {
      signal: this.__lifetime,
      capture: true,
    });
  }

  protected override __holdsComponents(): boolean {
    return this.getUseComponents() === true;
  }

  /**
   * Draws all rows if they are components, because what a technician has typed into one would be lost by scrolling. Groups need
   * all rows, too: a heading stays in sight together with the rows of its group.
   */
  protected override __drawsAllRows(): boolean {
    return this.getUseComponents() === true || this.getGrouped() === true;
  }

  protected updateIndexBar(isShown: boolean): void {
    this.#indexBar?.remove();
    this.#indexBar = isShown ? createIndexBar((letter) => this.#showLetter(letter), this.__lifetime) : undefined;
    if (this.#indexBar) this.element.append(this.#indexBar);
  }

  /** Scrolls to the first row with the letter, or to the next letter that has one. */
  #showLetter(letter: string): void {
    const store = this.getStore();
    const place = store?.findBy((record) => compareValues(this.#indexedTextOf(record), letter) >= 0) ?? -1;
    this.__showRow(place < 0 ? (store?.getCount() ?? 0) - 1 : place, "start");
  }

  /** The text by which the rows are sorted. */
  #indexedTextOf(record: Model): string {
    const store = this.getStore()!;
    const [sorter] = store.getSorters() ?? [];
    const field = typeof sorter === "object" ? sorter.property : "text";
    return store.getGrouper()?.groupFn(record) ?? String(record.sortValueOf(field) ?? "");
  }

  protected updateItemTpl(): void {
    this.__draw();
  }

  protected override __drawHeading(record: Model, index: number): TemplateResult | undefined {
    const store = this.getStore()!;
    const group = this.getGrouped() ? store.getGrouper()?.groupFn(record) : undefined;
    if (group === undefined) return undefined;
    const before = store.getAt(index - 1);
    if (before && store.getGrouper()!.groupFn(before) === group) return undefined;
    return html`<div class="x-group-header" role="presentation">${group}</div>`;
  }

  protected __drawRow(record: Model): TemplateResult {
    const content = this.getUseComponents()
      ? this.#componentOf(record).element
      : this.__withinLines(fill(this.getItemTpl()!, record.data));
    return html`<div class="x-row-body">${content}</div>${
      this.getOnItemDisclosure() && record.get(this.getDisclosureProperty()!) !== false
        ? html`<span class="x-disclosure"></span>`
        : ""
    }`;
  }

  #componentOf(record: Model): RecordRow {
    let row = this.#rows.get(record);
    if (!row) {
      row = create<RecordRow>(this.getDefaultType()!, { ...this.getItemConfig(), record });
      this.#rows.set(record, row);
    }
    return row;
  }

  protected override __drawRows(): void {
    super.__drawRows();
    for (const [record, row] of this.#rows) {
      if ((this.getStore()?.indexOf(record) ?? -1) >= 0) {
        row.setRecord?.(record);
        continue;
      }
      this.#rows.delete(record);
      row.destroy();
    }
  }

  /** Fires "disclose". If a listener returns false, the row isn't selected. */
  #disclose(event: MouseEvent): void {
    if (!(event.target as HTMLElement).closest(".x-disclosure")) return;
    const row = this.__rowOf(event.target);
    if (row && !this.fire("disclose", this, row.record, row.element, row.index, event)) event.stopPropagation();
  }

  override destroy(): void {
    if (this.isDestroyed) return;
    super.destroy();
    for (const row of this.#rows.values()) row.destroy();
  }
}
