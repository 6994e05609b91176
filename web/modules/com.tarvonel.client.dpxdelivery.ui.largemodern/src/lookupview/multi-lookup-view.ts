/*
 * Turns the inherited lookup into one where several rows are ticked and handed over together. The
 * toolbar's extra button starts disabled, and each selection change in the grid enables or
 * disables it. A tap on it turns the ticked rows into records and references, calls done() and
 * then gives both arrays to the callback from the options.
 */
import type { ViewOptions } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import type { ChosenRecord, Pair } from "#modules/com.tarvonel.client.dpxdelivery/src/engine";
import type { KLORGrid } from "#modules/com.tarvonel.client.ui.components.modern/src/controls";
import { translatePageWords } from "#toolkit/core/texts";
import { define, type ItemSettings, type Model } from "#toolkit/toolkit";
import { LookupView } from "./lookup-view.ts";

export interface MultiLookupOptions extends ViewOptions {
  /** Gets the references for the new lines and the records themselves, both in the order in which they were ticked. */
  addMultpleNewHandlerCallback(references: Pair[], records: ChosenRecord[]): void;
}

/** A lookup for choosing several records at once, one for each new line. */
export class MultiLookupView extends LookupView {
  override getToolbarItems(): ItemSettings[] {
    return [
      ...super.getToolbarItems(),
      {
        xtype: "klor.button",
        itemId: "addSelectedBtn",
        cls: "x-main-button",
        docked: "right",
        text: translatePageWords("Add Selected"),
        disabled: true,
        handler: () => this.addSelected(),
      },
    ];
  }

  override getListMode(): "MULTI" {
    return "MULTI";
  }

  override getGrid(): ItemSettings {
    const grid = super.getGrid();
    const selectionchange = (list: KLORGrid) => this.handleSelectionChange(list);
    // The inherited listeners are spread first, so they stay in place, except for an inherited
    // selectionchange, which this one would replace.
    return { ...grid, checkColumn: true, listeners: { ...grid.listeners, selectionchange } };
  }

  handleSelectionChange(list: KLORGrid): void {
    this.#addButton.setDisabled(list.getSelectionCount() === 0);
  }

  /** A tap only ticks the row. Other dialogs override it. */
  override doSelect(_row: Model): void {}

  get #addButton() {
    return this.down("#addSelectedBtn")!;
  }

  protected override __showSearching(isSearching: boolean, isAwaited = isSearching): void {
    super.__showSearching(isSearching, isAwaited);
    // Follows isAwaited, not isSearching: a call with (true, false) leaves the button visible
    // during the search, while (true) alone hides it.
    this.#addButton.setHidden(isAwaited);
  }

  addSelected(): void {
    const records = this.list.getSelections().map((row) => this.getFormFillSafeRawData(row));
    // Derived from the records, so the same index in both arrays belongs to the same row.
    const references = records.map(({ Id__key }) => Id__key);
    // Read before done(), as the records are, so that nothing after it depends on the view's list
    // or options.
    const { addMultpleNewHandlerCallback } = this.getOptions() as MultiLookupOptions;
    this.done();
    addMultpleNewHandlerCallback(references, records);
  }
}

define(
  "com.tarvonel.client.dpxdelivery.ui.largemodern.lookupview.MultiLookupView",
  "dpx.delivery.multilookupview",
  MultiLookupView,
);
