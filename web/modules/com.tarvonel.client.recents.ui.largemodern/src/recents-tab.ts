/*
 * Builds a tab with a search bar above a scrolling column of tables, one for each object in the
 * data. New data comes in through __showObjects, which either refills the present tables or has
 * #build replace them, and then applies the search text again. The list in __grids is the shared
 * state: refilling, searching and collecting the tables' states walk through it. The name of the
 * tab is part of the item and store ids, and the lookups here depend on that.
 */
import { escapeMarkup } from "#lib/utils";
import type { RecentObjects } from "#modules/com.tarvonel.client.offline.sal.model/src/recentsoperations";
import { type BoxPanelOptions, KLORVertPanel } from "#modules/com.tarvonel.client.ui.components.modern/src/controls";
import type { KLORTextField } from "#modules/com.tarvonel.client.ui.components.modern/src/form";
import { translateSearchWords } from "#toolkit/core/texts";
import { type Container, define, type Item, type Model } from "#toolkit/toolkit";
import { type GridStates, recallStates, type TabName } from "./memory.ts";
import { RecentsGrid } from "./recents-grid.ts";

export interface RecentsTabOptions extends BoxPanelOptions {
  name: TabName;
  /** Shown if there is nothing to list. */
  emptyText: string;
}

/** Recent items, a table for each object, and a field that searches them. A tap on a row fires "open" (id of the record). */
export class RecentsTab extends KLORVertPanel<RecentsTabOptions> {
  readonly name!: TabName;
  /**
   * Stands in the order of the object names, which __showObjects compares with new data.
   */
  __grids: RecentsGrid[] = [];

  protected override __prepare(settings: RecentsTabOptions): RecentsTabOptions {
    const { name } = settings;
    const search = translateSearchWords("Search");
    return super.__prepare({
      ...settings,
      halign: "full",
      flex: 1,
      items: [
        {
          xtype: "klor.horizontalpanel",
          itemId: `searchBar${name}`,
          cls: "recents-search",
          hidden: true,
          items: {
            xtype: "klor.field.text",
            itemId: `recentsSearchBox${name}`,
            placeHolder: search,
            ariaLabel: search,
            enableBarcode: false,
            autoCapitalize: false,
          },
        },
        {
          xtype: "klor.verticalpanel",
          itemId: `${name}RecentsContainer`,
          cls: "dpxsearch-results",
          flex: 1,
          halign: "full",
          scrollable: "vertical",
        },
      ],
    });
  }

  override initialize(): void {
    super.initialize();
    const search = () => this.#search();
    // Listens to the input element itself, so the tables follow the typing. The signal ends the
    // listener with the tab's lifetime.
    this.#field.__input.addEventListener("input", search, { signal: this.__lifetime });
    this.#field.on("change", search); // the button that clears it
  }

  get #field(): KLORTextField {
    return this.down<KLORTextField>(`#recentsSearchBox${this.name}`)!;
  }

  /** Keeps the search term. If the tables are still the same, the scroll position stays, too. */
  __showObjects(objects: RecentObjects): void {
    const names = Object.keys(objects);
    // The order counts: tables for A and B don't fit data for B and A, so they are built anew.
    // Empty data also goes to #build, because on the first call both joined lists would be "" and
    // the empty text would not appear.
    if (names.length > 0 && names.join() === this.__grids.map(({ objectName }) => objectName).join()) {
      for (const grid of this.__grids) grid.showObject(objects[grid.objectName]!);
    } else {
      this.#build(objects);
    }
    // Has to come after the rows are set. A refilled table gets the new count into its title only
    // through its search, even if the field is empty.
    this.#search();
  }

  #build(objects: RecentObjects): void {
    const states = recallStates(this.name);
    const isOnly = Object.keys(objects).length === 1;
    this.__grids = Object.entries(objects).map(([objectName, object]) => {
      // A lone table opens at once and ignores its stored state, so it is also sorted by the
      // default, latest access first. Among several, one without a stored state gets {} and starts
      // collapsed.
      const lastState = isOnly ? { collapsed: false } : (states[objectName] ?? {});
      const itemId = `${this.name}-grid-${objectName}`;
      const storeId = `${this.name}-store-${objectName}`;
      const listeners = {
        itemtap: (_grid: unknown, _index: number, _row: HTMLElement, item: Model) => {
          this.fire("open", item.get("RecordId"));
        },
      };
      return RecentsGrid.create({ itemId, storeId, objectName, object, lastState, listeners });
    });
    const isEmpty = this.__grids.length === 0;
    const message = { cls: "x-empty-text", html: escapeMarkup(this.__settings.emptyText) };
    this.down<Container>(`#${this.name}RecentsContainer`)!.setItems(
      isEmpty ? message : (this.__grids as unknown as Item[]),
    );
    this.down(`#searchBar${this.name}`)!.setHidden(isEmpty);
  }

  #search(): void {
    // An empty field gives "", which any text contains, so no row is filtered out.
    const text = String(this.#field.getValue() ?? "");
    for (const grid of this.__grids) grid.search(text);
  }

  /**
   * Keyed by object name, as #build expects when it looks up a table's last state.
   */
  get __states(): GridStates {
    return Object.fromEntries(this.__grids.map((grid) => [grid.objectName, grid.state]));
  }
}

define("com.tarvonel.client.recents.ui.largemodern.api.RecentsTab", "recents.tab", RecentsTab);
