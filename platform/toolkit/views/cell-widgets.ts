import type { Component } from "../core/component.ts";
import { create } from "../core/registry.ts";
import type { Model } from "../data/model.ts";
import { Field } from "../fields/field.ts";
import type { Column } from "./grid.ts";

/** The components in the cells of a grid. Each lives as long as its row is drawn. */
export class CellWidgets {
  readonly #rows = new Map<Model, Map<Column, CellWidget>>();

  /** The component of a cell, updated to the record's current values. */
  of(record: Model, column: Column): Component {
    const row = this.#rows.get(record) ?? new Map<Column, CellWidget>();
    this.#rows.set(record, row);
    const widget = row.get(column) ?? new CellWidget(record, column);
    row.set(column, widget);
    widget.show();
    return widget.component;
  }

  /** Destroys the components that are in none of these rows. */
  keepWithin(rows?: HTMLElement): void {
    for (const [record, row] of this.#rows) {
      for (const [column, { component }] of row) {
        if (rows?.contains(component.element)) continue;
        component.destroy();
        row.delete(column);
      }
      if (row.size === 0) this.#rows.delete(record);
    }
  }
}

/** The component in one cell. A field shows the record's value, unless somebody is editing it, and writes changes back. */
class CellWidget {
  readonly component: Component;
  #shown?: { value: unknown };
  #isShowing = false;

  constructor(
    private readonly record: Model,
    private readonly column: Column,
  ) {
    const { xtype = "klor.container", ...settings } = column.widget!;
    this.component = create<Component>(xtype, { ...settings, record });
    this.component.on("change", () => this.#write());
  }

  show(): void {
    const { component, record } = this;
    const { dataIndex } = this.column;
    if (!(component instanceof Field) || !dataIndex) return;
    const value = record.get(dataIndex);
    if (this.#shown?.value === value) return;
    this.#shown = { value };
    this.#isShowing = true;
    component.showStored(value);
    this.#isShowing = false;
  }

  #write(): void {
    const { component, record } = this;
    const { dataIndex } = this.column;
    if (this.#isShowing || !(component instanceof Field) || !dataIndex) return;
    const value = component.getStored();
    this.#shown = { value };
    record.set(dataIndex, value);
  }
}
