/*
 * Lets the technician search for a record and choose it from a grid. The search bar's events lead
 * through #search and doLookup to the base class, and the results come back through renderData and
 * __showRows. How a search was started is kept until the next one, because it decides how much of
 * the dialog is blocked meanwhile and where the focus goes afterwards. The columns are set up with
 * the first results and then kept.
 */
import { escapeMarkup, KLOR } from "#lib/utils";
import { followConnection, type ViewOptions } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import { numbersIn } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/edit/section-lines";
import { RecordLookup } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/lookup";
import type {
  LookupFilter,
  SearchOperator,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import type { KLORGrid, KLORToolbar } from "#modules/com.tarvonel.client.ui.components.modern/src/controls";
import { translatePage, translatePageWords } from "#toolkit/core/texts";
import { type Column, define, type ItemSettings, type Model, searchByTyping } from "#toolkit/toolkit";
import type { ShownField } from "../columndeffactory.ts";
import { InfoBubble } from "./info-bubble.ts";
import { operatorFor } from "./operators.ts";
import { columnsOf, infoColumn, shownFieldsOf } from "./result-columns.ts";
import type { SearchBar } from "./search-bar.ts";

/** How long a search runs before the dialog shows that it is searching, in milliseconds. */
const PATIENCE = 200;

/** A dialog for finding records with filters and operators, on the device or online. */
export class LookupView extends RecordLookup {
  #defaultOperator: SearchOperator = "contains";
  /** The column whose heading also has the number of rows. */
  #firstColumn?: { column: Column; label: string };
  /**
   * How the technician has started the last search. The first one and the one after a reset start by themselves. After a key, the
   * results get the focus.
   */
  #startedBy?: "key" | "tap";

  override initialize(): void {
    super.initialize();
    this.addCls("dpx-lookup");
  }

  /**
   * The operator has to be known before the controls are built, as getContentItems passes it to
   * the search bar.
   */
  protected override updateOptions(options: ViewOptions): void {
    super.updateOptions(options);
    const setting = this.deliveryEngine.getSettings().getSetting("GBL017");
    this.#defaultOperator = operatorFor(setting);
    const logger = KLOR.getLoggingService().getLogger("DPXDELIVERY-LOOKUP-UI");
    logger.info(`Default search operator is => ${setting} (${this.#defaultOperator})`);
  }

  /**
   * The order matters: the controls have to exist before typing can be led to the search bar,
   * before deriving dialogs adapt them and before the first search reads its keyword. The object's
   * description is not waited for, so the search does not start later because of it.
   */
  protected override __build(): void {
    this.add(this.getContentItems());
    searchByTyping(this.element, this.#searchBar.__input, this.__lifetime);
    this.initializeComponent();
    this.#search();
    void this.#describe();
    followConnection(this, (isConnected) => this.#searchBar.setConnected(isConnected));
  }

  /** Called when the controls are there, for dialogs that derive from this one. */
  initializeComponent(): void {}

  getContentItems(): ItemSettings[] {
    return [
      {
        xtype: "klor.toolbar",
        itemId: "lookupToolBar",
        docked: "top",
        title: this.#title,
        items: this.getToolbarItems(),
      },
      {
        xtype: "dpx.delivery.lookupsearch",
        itemId: "lookupCriteriaPanel",
        field: this.field,
        defaultOperator: this.#defaultOperator,
        listeners: {
          search: (_bar: SearchBar, isByKey: boolean) => this.#search(isByKey ? "key" : "tap"),
          reset: () => this.#search(),
          leave: () => this.list.focusRow(0),
        },
      },
      this.getGrid(),
      this.#progress(),
    ];
  }

  getToolbarItems(): ItemSettings[] {
    return [this.getCancelButton()];
  }

  getCancelButton(): ItemSettings {
    const text = translatePage("TAG0034", "Cancel");
    return { xtype: "klor.button", itemId: "toolbarCancelButton", docked: "left", text, handler: () => this.cancel() };
  }

  /** Whether one row can be chosen, or several. */
  getListMode(): "SINGLE" | "MULTI" {
    return "SINGLE";
  }

  getGrid(): ItemSettings {
    return {
      xtype: "klor.grid",
      itemId: "list",
      mode: this.getListMode(),
      flex: 1,
      ariaLabel: translatePageWords("Search results"),
      store: this.createStore(),
      listeners: {
        select: (_grid: KLORGrid, row: Model) => this.doSelect(row),
        deselect: (_grid: KLORGrid, row: Model) => this.doDeselect(row),
      },
    };
  }

  /** Overridden by other dialogs. */
  doDeselect(_row: Model): void {}

  #progress(): ItemSettings {
    return {
      xtype: "klor.verticalpanel",
      itemId: "searchProgress",
      cls: "dpx-searching",
      hidden: true,
      flex: 1,
      halign: "center",
      valign: "center",
      items: [
        { html: '<div class="x-spinner"></div>' },
        {
          xtype: "klor.button",
          itemId: "cancelSearchBtn",
          text: translatePageWords("Cancel Search"),
          handler: () => this.cancelSearch(),
        },
      ],
    };
  }

  get list(): KLORGrid {
    return this.down("#list")!;
  }

  get #searchBar(): SearchBar {
    return this.down("#lookupCriteriaPanel")!;
  }

  get #title(): string {
    const template = translatePageWords("<span class='dpx-titlebar-fieldname'>{{fieldName}}</span> Lookup");
    const label = this.field.owner.root.getObjectInfo(this.field.objectName)?.label ?? "";
    return KLOR.string.substitute(template, { fieldName: escapeMarkup(label) });
  }

  /**
   * The title may be built before the object's label is known and then has an empty name. It is
   * set again here. If the description can't be read, the dialog still works.
   */
  async #describe(): Promise<void> {
    await this.field.owner.root.describeObject(this.field.objectName).catch(() => undefined);
    this.#showTitle();
  }

  #showTitle(title = this.#title): void {
    this.down<KLORToolbar>("#lookupToolBar")?.setTitle(title);
  }

  /** Searches again with the current filters. */
  applyFilter(): void {
    this.#search("tap");
  }

  /** Whether another field of the page limits the results. */
  getShowOverrideContext(): boolean {
    return this.field.lookupContext !== undefined;
  }

  /** The filters that came with the last search. */
  getAdvancedFilters(): LookupFilter[] {
    return this.__lookup?.__lookupData?.advFilters ?? [];
  }

  /**
   * The start has to be noted before doLookup, which reads it to decide whether the technician is
   * waiting.
   */
  #search(startedBy?: "key" | "tap"): void {
    this.#startedBy = startedBy;
    this.doLookup(this.#searchBar.getSearch().keyword);
  }

  /**
   * Takes the keyword separately so that a deriving dialog can change it. It replaces the one from
   * the search bar, while the operator and the other settings are read from there. A search that
   * ends within 200 milliseconds cancels the timer, so the rows don't flicker: after 150 nothing
   * of the waiting is seen, after 300 it has been shown for 100.
   */
  doLookup(keyword: string): void {
    const isAwaited = this.#startedBy !== undefined;
    this.list.deselectAll();
    KLOR.timer.job(this.#waiting, PATIENCE, () => this.isDestroyed || this.__showSearching(true, isAwaited));
    this.__search({ ...this.#searchBar.getSearch(), keyword });
  }

  get #waiting(): string {
    return `${this.getId()}.searching`;
  }

  /** While the technician waits, the dialog offers nothing but to cancel the search. */
  protected __showSearching(isSearching: boolean, isAwaited = isSearching): void {
    // With (true, true), the title says that it searches, and the search bar is hidden. With
    // (true, false), as in the first search, just the list gives way to the spinner. With (false),
    // everything is back. The timer is stopped first, or it could show the spinner after the
    // search has ended.
    KLOR.timer.cancelJob(this.#waiting);
    this.#showTitle(isAwaited ? translatePageWords("Searching...") : this.#title);
    this.#searchBar.setHidden(isAwaited);
    this.list.setHidden(isSearching);
    this.down("#searchProgress")!.setHidden(!isSearching);
    this.down("#toolbarCancelButton")?.setDisabled(isAwaited);
  }

  /** The search itself continues, but its results are ignored. */
  cancelSearch(): void {
    this.__lookup!.destroy();
    // The search bar has to be visible again before it can take the focus in the next step.
    this.__showSearching(false);
    this.#goBackToSearch();
  }

  override renderData(): void {
    // Results may come after the dialog was closed, when its controls are gone.
    if (this.isDestroyed) return;
    this.__showSearching(false);
    super.renderData();
    // the same search may find more once there is a connection
    if (this.__lookup!.__lookupData?.hasFailedOnline) this.#searchBar.__offerSearch();
  }

  protected override __tellFailure(): void {
    this.#goBackToSearch();
    super.__tellFailure();
  }

  /**
   * Takes over the filters of this answer, then columns, heading and rows. The columns come before
   * the rows because #setColumns also tells the store which fields are numbers. After a key, the
   * focus goes to the first row, or back to the keyword if there is none. After a tap, it stays
   * where it is.
   */
  protected override __showRows(rows: Record<string, unknown>[]): void {
    this.#searchBar.setFilters(this.getAdvancedFilters());
    this.#firstColumn ??= this.#setColumns();
    this.__updateFirstColumn(this.#firstColumn.label, rows.length);
    this.list.getStore()!.loadData(rows);
    if (this.#startedBy !== "key") return;
    if (rows.length > 0) this.list.focusRow(0);
    else this.#searchBar.__focusKeyword();
  }

  /**
   * With the label "Name" and two rows, the heading is "Name (2)", or "Name (first 2)" if there
   * may be more. The label is passed without a number, or the numbers would pile up as in "Name
   * (2) (1)".
   */
  protected __updateFirstColumn(label: string, count: number): void {
    const isFull = this.__lookup!.__lookupData?.isFull;
    const shown = isFull ? KLOR.string.substitute(translatePageWords("first {{count}}"), { count }) : count;
    this.list.changeColumn(this.#firstColumn!.column, { text: `${label} (${shown})` });
  }

  createColumns(fields: ShownField[]): Column[] {
    return columnsOf(fields);
  }

  /**
   * Needs the first answer, which says what fields to show. The number fields make the store sort
   * 9 before 10, which as text would be the other way round. The info column is added at the end,
   * so the first column is one from createColumns, which therefore has to return at least one.
   */
  #setColumns(): { column: Column; label: string } {
    const fields = shownFieldsOf(this.__lookup!);
    const columns = this.createColumns(fields);
    this.list.getStore()!.setFields(numbersIn(fields));
    const bubble = new InfoBubble(this.field);
    this.list.setColumns([...columns, infoColumn((row, icon) => void bubble.show(String(row.get("Id")), icon))]);
    return { column: columns[0]!, label: columns[0]!.text! };
  }

  /**
   * Makes the same search possible again after it was cancelled or has failed. The keyword gets
   * the focus just for those who started by key, since on a touch screen this could open the
   * keyboard.
   */
  #goBackToSearch(): void {
    this.#searchBar.__offerSearch();
    if (this.#startedBy === "key") this.#searchBar.__focusKeyword();
  }

  override destroy(): void {
    // The timer's name is made from the dialog's id, so it is cancelled while the dialog is still
    // intact.
    KLOR.timer.cancelJob(this.#waiting);
    super.destroy();
  }
}

define("com.tarvonel.client.dpxdelivery.ui.largemodern.lookupview.LookupView", "dpx.delivery.lookupview", LookupView);
