import type { ViewOptions } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import type { ChosenRecord, Pair } from "#modules/com.tarvonel.client.dpxdelivery/src/engine";
import type { KLORGrid } from "#modules/com.tarvonel.client.ui.components.modern/src/controls";
import { translatePageWords } from "#toolkit/core/texts";
import { define, type ItemSettings } from "#toolkit/toolkit";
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
    const enable = (grid: KLORGrid) => this.#addButton.setDisabled(grid.getSelectionCount() === 0);
    return { ...super.getGrid(), checkColumn: true, listeners: { selectionchange: enable } };
  }

  get #addButton() {
    return this.down("#addSelectedBtn")!;
  }

  protected override __showSearching(isSearching: boolean, isAwaited = isSearching): void {
    super.__showSearching(isSearching, isAwaited);
    this.#addButton.setHidden(isAwaited);
  }

  addSelected(): void {
    const records = this.list.getSelections().map((row) => this.getFormFillSafeRawData(row));
    const references = records.map(({ Id__key }) => Id__key);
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
