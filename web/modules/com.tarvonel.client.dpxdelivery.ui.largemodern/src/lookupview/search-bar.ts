/*
 * Builds the bar in which a search is put together and tells its listeners by events when to act;
 * it runs no search itself. The keyword, operator, filter and online checkbox hold their own
 * values, and getSearch() collects them when asked. The "Search" and "Reset" buttons take turns:
 * starting a search shows "Reset", and changing the keyword, the operator or the checkbox brings
 * "Search" back.
 */
import { KLOR } from "#lib/utils";
import type { DPXPageReferenceField, Search } from "#modules/com.tarvonel.client.dpxdelivery/src/engine";
import { pairOf } from "#modules/com.tarvonel.client.dpxdelivery/src/engine/values";
import type {
  LookupFilter,
  SearchOperator,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import { type BoxPanelOptions, KLORHorizPanel } from "#modules/com.tarvonel.client.ui.components.modern/src/controls";
import type {
  KLORCheckboxField,
  KLORPicklistField,
  KLORTextField,
} from "#modules/com.tarvonel.client.ui.components.modern/src/form";
import { translatePage, translatePageWords } from "#toolkit/core/texts";
import { define, type ItemSettings } from "#toolkit/toolkit";
import type { Filter } from "./filter.ts";
import { operatorStore } from "./operators.ts";

export interface SearchBarOptions extends BoxPanelOptions {
  /** The lookup field that the record is for. */
  field: DPXPageReferenceField;
  /**
   * Selected at the start, and again after a reset.
   */
  defaultOperator: SearchOperator;
}

/**
 * The keyword and the settings of a search. Fires "search" (bar, whether a key started it) when the technician starts one,
 * "reset" after everything was reset, and "leave" when the focus should move to the rows.
 */
export class SearchBar extends KLORHorizPanel<SearchBarOptions> {
  /** The key pressed in the keyword field. One that is only released there may have opened the dialog, and does nothing. */
  #pressedKey?: string;

  protected override __prepare(settings: SearchBarOptions): SearchBarOptions {
    const { field, defaultOperator } = settings;
    // The order of the spread matters: a caller can replace cls and valign, which stand before it,
    // but not the items, which stand after it.
    return super.__prepare({
      cls: "dpx-search-bar",
      valign: "middle",
      ...settings,
      items: [
        this.#operator(defaultOperator),
        this.#keyword(),
        filterButton(field, () => this.#search()),
        {
          xtype: "klor.field.checkbox",
          itemId: "includeOnline",
          name: "includeOnline",
          label: translatePageWords("Include Online"),
          listeners: { change: () => this.__offerSearch() },
        },
        button("searchBtn", "Search", () => this.#search(), { cls: "x-main-button" }),
        button("resetBtn", "Reset", () => this.#reset(), { hidden: true }),
      ],
    });
  }

  #operator(value: SearchOperator): ItemSettings {
    return {
      xtype: "klor.field.picklist",
      itemId: "operator",
      ariaLabel: translatePageWords("Operator"),
      store: operatorStore(),
      displayField: "opLabel",
      valueField: "opValue",
      value,
      clearIcon: false,
      listeners: { change: () => this.__offerSearch() },
    };
  }

  #keyword(): ItemSettings {
    const name = translatePage("TAG0079", "Search");
    return {
      xtype: "klor.field.text",
      itemId: "lookupText",
      flex: 1,
      ariaLabel: name,
      placeHolder: name,
      changeOnKey: true,
      enableBarcode: KLOR.getClient().isBarCodeEnabled(),
      // A scanned code starts a search at once and counts as not started by a key, just like a tap
      // on the button.
      barcodeHandler: () => this.#search(),
      listeners: {
        change: () => this.__offerSearch(),
        // Acts on the release, which #release compares with the key noted by the keydown listener
        // in initialize().
        keyup: (_field: KLORTextField, { key }: KeyboardEvent) => this.#release(key),
      },
    };
  }

  override initialize(): void {
    super.initialize();
    const { __input: input } = this;
    // on a laptop, the technician can type at once; on a tablet, the on-screen keyboard would cover the rows
    input.autofocus = KLOR.getClient().isLaptop();
    // The signal ties the listener to __lifetime, so it needs no removal by hand.
    input.addEventListener("keydown", ({ key }) => (this.#pressedKey = key), { signal: this.__lifetime });
  }

  get __input(): HTMLInputElement {
    return this.down<KLORTextField>("#lookupText")!.__input;
  }

  /**
   * Only the key pressed last counts: if A goes down, then Enter, the release of A is ignored and
   * that of Enter starts the search. The note is cleared first, so a second release without a new
   * press does nothing.
   */
  #release(key: string): void {
    if (key !== this.#pressedKey) return;
    this.#pressedKey = undefined;
    if (key === "Enter") this.#search(true);
    if (key === "ArrowDown") this.fire("leave", this);
  }

  /**
   * Reads the fields as they are now, with an empty text for a missing keyword.
   * bOverrideRelatedLookup is false only if the field has a lookupContext and its box in the
   * filter is checked; a field without a lookupContext gets true.
   */
  getSearch(): Search & { keyword: string } {
    const filter = this.down<Filter>("#lookupFilterBtn")!;
    return {
      keyword: String(this.down<KLORTextField>("#lookupText")!.getValue() ?? ""),
      searchOperator: this.down<KLORPicklistField>("#operator")!.getValue() as SearchOperator,
      bOverrideRelatedLookup: !(this.__settings.field.lookupContext && filter.getContextLookupChecked()),
      filtersToQuery: filter.getFiltersToQuery(),
      searchOnlineRecord: this.down<KLORCheckboxField>("#includeOnline")!.isChecked(),
      callType: "DATA",
    };
  }

  setFilters(filters: LookupFilter[]): void {
    this.down<Filter>("#lookupFilterBtn")!.setAdvancedFilters(filters);
  }

  /**
   * Losing the connection also unticks the box, since a disabled box that stayed ticked would
   * still make getSearch() ask for online records. A new connection enables the box but doesn't
   * tick it again.
   */
  setConnected(isConnected: boolean): void {
    const online = this.down<KLORCheckboxField>("#includeOnline")!;
    if (!isConnected) online.uncheck();
    online.setDisabled(!isConnected);
  }

  __focusKeyword(): void {
    this.__input.focus();
    this.__input.select(); // the next input replaces the keyword
  }

  /** Shows the "Search" button, or with false the "Reset" button instead. */
  __offerSearch(isOffered = true): void {
    // A button that isn't found is skipped here, whereas the other methods rely on their fields
    // being there.
    this.down("#searchBtn")?.setHidden(!isOffered);
    this.down("#resetBtn")?.setHidden(isOffered);
  }

  #search(isByKey = false): void {
    // Switches the buttons before the event, so a listener that calls __offerSearch() has the last
    // word.
    this.__offerSearch(false);
    this.fire("search", this, isByKey);
  }

  /**
   * Puts the values back first and fires the event last, so a listener that calls getSearch() gets
   * an empty keyword, the default operator and no online search.
   */
  #reset(): void {
    this.down<KLORTextField>("#lookupText")!.setValue("");
    this.down<KLORPicklistField>("#operator")!.setValue(this.__settings.defaultOperator);
    this.down<KLORCheckboxField>("#includeOnline")!.uncheck();
    this.__offerSearch();
    this.fire("reset", this);
  }
}

/**
 * Whatever is in `more` comes last and wins over the settings given here.
 */
function button(itemId: string, text: string, handler: () => void, more: ItemSettings): ItemSettings {
  return { xtype: "klor.button", itemId, text: translatePageWords(text), handler, ...more };
}

/**
 * Without a lookupContext, the filter gets no label and doesn't show the choice to override it.
 * Without lookup data, the list of advanced filters is empty.
 */
function filterButton(field: DPXPageReferenceField, applyFilter: () => void): ItemSettings {
  const { lookupContext } = field;
  return {
    xtype: "dpx.delivery.lookupfilter",
    itemId: "lookupFilterBtn",
    text: translatePageWords("Filters"),
    showOverrideContext: lookupContext !== undefined,
    allowOverrideContext: field.bOverrideRelatedLookup,
    contextLabel: lookupContext && contextLabel(field, lookupContext),
    advancedFilters: field.getLookupModel().__lookupData?.advFilters ?? [],
    listeners: { applyFilter },
  };
}

/** The name and value of the other field that limits the search. */
function contextLabel(field: DPXPageReferenceField, name: string): string {
  const { objectName, record, root } = field.owner.contextOf(field);
  const { value } = pairOf(record.getHeldValue(name));
  // For the label "City" and the value "Oslo", the untranslated text is "Only for City: Oslo". A
  // missing value leaves nothing after the colon.
  return `${translatePage("TAG008", "Only for")} ${root.getLabel(objectName, name)}: ${value ?? ""}`;
}

define("com.tarvonel.client.dpxdelivery.ui.largemodern.lookupview.SearchBar", "dpx.delivery.lookupsearch", SearchBar);
