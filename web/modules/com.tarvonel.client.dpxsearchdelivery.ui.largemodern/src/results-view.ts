/*
 * Shows one search at a time, with a bar for its criteria and a grid for each searched object.
 * fireSearch fills in the criteria that its caller left out, performSearch opens the search if
 * another is on the screen, and #find runs it. The Finder made in #open passes its answers to a
 * callback, which merges them and gives the grids their rows and counts. #search, #bar, #grids and
 * __finder belong together, so #open must have run before anything uses them. Criteria and folding
 * go through memory.ts, so a search comes back as it was left.
 */
import { escapeMarkup, isTrue, KLOR } from "#lib/utils";
import { syncManager } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import { ConnectionWatch } from "#modules/com.tarvonel.client.dpxconsole/src/utils";
import type { DPXSearchProcessMetaModel } from "#modules/com.tarvonel.client.dpxsearchdelivery/src/engine";
import {
  type Criteria,
  Finder,
  mergeResults,
  type OnlineAnswer,
  objectOf,
  SearchView,
} from "#modules/com.tarvonel.client.dpxsearchdelivery/src/screens";
import type {
  SearchQuestion,
  SearchResultSet,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxsearchdeliveryoperations";
import { translateSearch, translateSearchWords } from "#toolkit/core/texts";
import { type Container, define, type Item, searchByTyping } from "#toolkit/toolkit";
import { forgetFolding, recallSearch, rememberSearch } from "./memory.ts";
import { recordLimits } from "./record-limits.ts";
import { countDownloads, mostDownloads } from "./results/download-record.ts";
import { SearchResultGrid } from "./results/result-grid.ts";
import { DpxSearchBar } from "./search-bar.ts";
import { showTutorial } from "./tutorial.ts";

/** The criteria of a search, under the names that requests use. */
export interface SearchOrder extends Partial<Pick<SearchQuestion, "KeyWord" | "Operator" | "RecordLimit">> {
  /** By default, this is the search on the screen. */
  searchId?: string;
  /**
   * Left out, it counts as false in performSearch, so that a plain fireSearch() asks for no online
   * results.
   */
  includeOnline?: boolean;
}

/** How many records of an object were found. */
export interface ResultCounts {
  /** The id of the searched object. */
  listViewId?: string;
  /**
   * The limit that the search ran with, which the grid needs for its title.
   */
  recordLimit: number;
  /**
   * The number of rows handed to the grid, for example 25 when 60 were found with a limit of 25.
   */
  shownCount: number;
  /** Includes those beyond the limit. */
  resultsTotalCount: number;
}

/** One of the searches, with its results from the device and, if the technician asks for them, from the server. */
export class ResultsView extends SearchView {
  /** The number for all pages together. */
  static get downloadCount(): number {
    // Read anew at each access, because downloads belong to no single view and go on when another
    // search is opened.
    return countDownloads();
  }

  static get maxParallelDownloadCount(): number {
    return mostDownloads();
  }

  readonly getSyncManager = syncManager;
  #search?: DPXSearchProcessMetaModel;
  #bar!: DpxSearchBar;
  #grids: SearchResultGrid[] = [];
  /**
   * The watch runs only while a search is open and the view is visible: #open and onShow start it,
   * onHide and destroy stop it.
   */
  readonly #watch = new ConnectionWatch((isConnected) => this.#showConnection(isConnected));

  override initialize(): void {
    super.initialize();
    this.bind(syncManager(), "SYNC_COMPLETED", () => this.syncCompleteRefresh());
  }

  protected override updateOptions(): void {
    this.#showTitle();
  }

  #showTitle(isSearching = false): void {
    // Before a search is open, and after #close, there is no #search, so the name comes from the
    // record that the view was opened with.
    const name = this.#search?.name ?? String((this.getOption("record") as { get(name: string): unknown }).get("name"));
    this.setViewInfo({
      windowTitle: isSearching ? translateSearchWords("Searching...") : escapeMarkup(name),
      backText: translateSearch("IPAD.IPAD006_TAG239", " Explore"),
      hideContextMenu: true,
    });
  }

  override ready(): void {
    this.#close();
    this.fireSearch();
  }

  /**
   * The order matters: cancelSearch needs the finder and hides the progress bar, which
   * __showProgress looks up among the children. It must therefore run before the children are
   * removed and the finder is dropped.
   */
  #close(): void {
    this.cancelSearch();
    this.removeAll(true, true);
    this.#search = undefined;
    this.__finder = undefined;
  }

  #open(search: DPXSearchProcessMetaModel): void {
    this.#close();
    this.#search = search;
    this.#showTitle();
    // After forgetFolding the remembered list is empty, and for a search never seen before it is
    // undefined. Both lead to the default folding in #build.
    this.#build(search, recallSearch(search.processObjectId).interests ?? []);
    // Started after #build, since #showConnection needs the bar and the grids. In a hidden view,
    // onShow starts the watch later.
    if (!this.isHidden()) this.#watch.start();
    this.__finder = new Finder(this.__engine, search, (local, online) => {
      // Reads the limit from the finder at the time of the answer, not when the search was opened,
      // because #showMore and later searches change it.
      this.handleSearchResults(this.mergeResults(online, local), this.__finder!.criteria.recordLimit);
    });
  }

  #build({ searchDetails }: DPXSearchProcessMetaModel, interests: boolean[]): void {
    const { defaultResultsMaxCount, searchResultsMaxCount } = this.__engine;
    this.#bar = DpxSearchBar.create({
      itemId: "searchBar",
      docked: "top",
      recordLimits: recordLimits(defaultResultsMaxCount, searchResultsMaxCount),
      defaultRecordLimit: defaultResultsMaxCount,
      onlineSearchEnabled: isTrue(KLOR.getClient().getApplicationParameter("enable-online-search")),
      // The arrow keeps this as the view and looks the method up at each tap.
      searchTapHandler: () => this.searchTapHandler(),
      listeners: {
        limit: (_bar: DpxSearchBar, recordLimit: number) => this.#showMore(recordLimit),
        reset: () => this.#reset(),
      },
    });
    // The view's element outlasts the bar, which is replaced with each opened search, so the
    // listening is tied to the lifetime of the bar.
    searchByTyping(this.element, this.#bar.__input, this.#bar.__lifetime);
    // Folding is matched by position, in the order of searchDetails, and #remember stores it in
    // the same order. Without a remembered value, a single table starts open, while two or more
    // start folded.
    this.#grids = searchDetails.map((currentSearchDetails, position) =>
      SearchResultGrid.create({ currentSearchDetails, collapsed: interests[position] ?? searchDetails.length > 1 }),
    );
    // if there are more results than are shown, another order may bring others to the top
    for (const grid of this.#grids) grid.on("sort", () => void this.__finder!.refresh());
    this.add([
      this.#bar as unknown as Item,
      {
        xtype: "klor.verticalpanel",
        itemId: "searchResultsContainer",
        cls: "dpxsearch-results",
        flex: 1,
        halign: "full",
        scrollable: "vertical",
        items: this.#grids as unknown as Item[],
      },
      {
        xtype: "klor.horizontalpanel",
        itemId: "searchProgress",
        cls: "dpxsearch-progress",
        docked: "bottom",
        hidden: true,
        halign: "center",
        valign: "middle",
        items: [
          { html: '<div class="x-spinner dpxsearch-spinner"></div>' },
          { xtype: "klor.button", text: translateSearchWords("Cancel Search"), handler: () => this.cancelSearch() },
        ],
      },
    ]);
  }

  /**
   * Moves the keyboard focus to the first result, or to the title that it is folded under, or, without results, back to the
   * search term.
   */
  #goToResults(): void {
    // Takes the first grid in screen order that has rows. Grids with no rows are passed over, even
    // if they are unfolded.
    const found = this.#grids.find((grid) => grid.getStore()!.getCount() > 0);
    if (!found) this.#bar.__input.select();
    else if (found.collapsed) found.getTitleBar()!.element.focus();
    else found.focusRow(0);
  }

  searchTapHandler(): void {
    // The bar and the finder use lower-case names and search orders use capitals, so the criteria
    // are renamed here.
    const { keyWord: KeyWord, operator: Operator, recordLimit: RecordLimit } = this.#bar.getCriteria();
    this.fireSearch({ KeyWord, Operator, RecordLimit, includeOnline: this.#bar.__includesOnline });
  }

  /** Searches for the given criteria. Others stay as the technician left them. */
  fireSearch(order?: SearchOrder | null): void {
    const { searchId, KeyWord, Operator, RecordLimit, includeOnline } = order ?? {};
    // An empty searchId counts as missing, hence || and not ??. The search on the screen then
    // stands in for it.
    const searchInfo = this.__findSearch(searchId || this.#search?.processObjectId);
    if (!searchInfo) return;
    // For the search on the screen, the bar holds the latest input, which may not be stored yet.
    // For another one, the bar still shows the wrong search, so the stored criteria are used.
    const left = searchInfo === this.#search ? this.#bar.getCriteria() : recallSearch(searchInfo.processObjectId);
    this.performSearch({
      searchInfo,
      KeyWord: KeyWord ?? left.keyWord,
      Operator: Operator ?? left.operator,
      RecordLimit: RecordLimit ?? left.recordLimit,
      includeOnline,
    });
  }

  /** Shows this search, and runs it. */
  performSearch(order?: (Omit<SearchOrder, "searchId"> & { searchInfo?: DPXSearchProcessMetaModel }) | null): void {
    const { searchInfo, KeyWord, Operator, RecordLimit, includeOnline } = order ?? {};
    if (!searchInfo || this.isDestroyed) return;
    // Must come before the bar is read, because #open replaces the bar. Searching again in the
    // same search keeps the bar, the grids and their folding.
    if (searchInfo !== this.#search) this.#open(searchInfo);
    const { keyWord, operator, recordLimit } = this.#bar.getCriteria();
    // With ??, an empty KeyWord is a real value and clears the term, while undefined or null
    // leaves what the bar has.
    this.#bar.setCriteria({
      keyWord: KeyWord ?? keyWord,
      operator: Operator ?? operator,
      recordLimit: RecordLimit ?? recordLimit,
    });
    void this.#find(this.#bar.getCriteria(), includeOnline ?? false); // as the bar shows them
    this.#remember();
  }

  /**
   * Changes only the limit in the finder's criteria. A term that has been typed but not searched
   * for yet therefore has no effect on the rows.
   */
  #showMore(recordLimit: number): void {
    this.__finder!.criteria = { ...this.__finder!.criteria, recordLimit };
    void this.__finder!.refresh();
  }

  /** The results stay until the next search. */
  #reset(): void {
    this.cancelSearch();
    // The finder takes over the emptied criteria because #remember stores the finder's criteria
    // and not those of the bar.
    this.__finder!.criteria = this.#bar.getCriteria();
    this.#remember();
  }

  async #find(criteria: Criteria, includesOnline: boolean): Promise<void> {
    this.#bar.__showAnswered(includesOnline);
    // Starts the new results at the top, also when the last ones had been scrolled down.
    this.#results.getScrollable()?.scrollTo(null, 0);
    const outcome = await this.__find(criteria, includesOnline);
    if (!outcome) return; // the technician has meanwhile started another search
    if (outcome.failed.length > 0) this.#tellFailure(outcome.failed);
    this.showTutorial(this.#grids.length);
    // The focus moves only if the bar says that it was still waiting for this search.
    if (this.#bar.__endWaiting()) this.#goToResults();
  }

  /** Adds the records that only the server has. */
  mergeResults(online: OnlineAnswer[] | null, local: SearchResultSet[]): SearchResultSet[] {
    // Uses the finder's present limit, so that the merged set follows the choice made in
    // #showMore. Before any online answer, online is null and counts as an empty list.
    return mergeResults(online ?? [], local, this.__finder!.criteria.recordLimit);
  }

  handleSearchResults(results: SearchResultSet[], recordLimit: number): void {
    for (const result of results) {
      const listViewId = objectOf(result);
      // Rows come before the title: showResult stores the error and whether online results are
      // included, and showCounts puts both into the title. A result for an object without a grid
      // is skipped.
      this.#gridFor(listViewId)?.showResult(result, this.__finder!.includesOnline);
      const { MapStringMap, totalCount: resultsTotalCount } = result;
      this.updateResultGridTitle({ listViewId, recordLimit, shownCount: MapStringMap.length, resultsTotalCount });
    }
  }

  updateResultGridTitle({ listViewId, recordLimit, shownCount, resultsTotalCount }: ResultCounts): void {
    this.#gridFor(listViewId)?.showCounts({ limit: recordLimit, shown: shownCount, total: resultsTotalCount });
  }

  #gridFor(searchedObject?: string): SearchResultGrid | undefined {
    return this.#grids.find(({ currentSearchDetails }) => currentSearchDetails.detailObjectId === searchedObject);
  }

  /** Explains how to fold the tables, as soon as there are several. */
  showTutorial(count: number): void {
    if (count > 1) showTutorial(this.#grids);
  }

  /** With a poor connection, the server may have searched some objects and not others. */
  #tellFailure(failed: string[]): void {
    // Compares numbers only: 3 failed of 3 searched objects gives the general text, 1 of 3 gives
    // the text that lists the failed one.
    const isAll = failed.length === this.#search!.searchDetails.length;
    const text = isAll
      ? translateSearchWords("The online search failed. These are the results on this device.")
      : translateSearchWords("The online search failed for: {{objects}}");
    // The general text has no {{objects}}, so the substitution leaves it as it is.
    KLOR.Msg.toast({ text: KLOR.string.substitute(text, { objects: escapeMarkup(failed.join(", ")) }) });
  }

  /** Ends the search, but keeps the results. */
  cancelSearch(): void {
    // Can be called at any time, also before the first search, when there is nothing to stop.
    if (!this.__finder || this.isDestroyed) return;
    this.__finder.stop();
    this.__showProgress(false);
  }

  protected get __foundCount(): number {
    // Counts the rows in the grids and not the totals: 25 shown of 60 and 3 of 3 make 28.
    return this.#grids.reduce((count, grid) => count + grid.getStore()!.getCount(), 0);
  }

  get #results(): Container {
    return this.down<Container>("#searchResultsContainer")!;
  }

  protected override __showProgress(isSearching: boolean): void {
    super.__showProgress(isSearching);
    const progress = this.down("#searchProgress")!;
    // Goes on only if something changes. When a search starts, the bar is hidden and isSearching
    // is true, so both are equal. If the bar is already as wanted, they differ, and the title is
    // left alone.
    if (progress.isHidden() !== isSearching) return;
    progress.setHidden(!isSearching);
    this.#showTitle(isSearching);
  }

  #showConnection(isConnected: boolean): void {
    this.#bar.setConnected(isConnected);
    for (const grid of this.#grids) grid.setConnected(isConnected);
  }

  /** Updates the results after a sync. Everything else in the search stays as it is. */
  syncCompleteRefresh(): void {
    const type = syncManager().getSyncType();
    // Other kinds of sync leave the results untouched, as does a sync before a search is open.
    if (!this.__finder || (type !== "ONECALLSYNC" && type !== "AGGRESSIVE" && type !== "PURGE")) return;
    KLOR.getLoggingService().getLogger("dpxsearch-ui").info(`Refreshing DPX Result View ID:${this.getId()}`);
    this.refreshView();
  }

  refreshView(): void {
    if (!this.isHidden()) void this.__finder?.refresh();
    // Clears just the stored folding. The grids on the screen keep theirs, and the next #remember
    // stores it again.
    forgetFolding();
  }

  #remember(): void {
    const interests = this.#grids.map(({ collapsed }) => collapsed);
    // Needs an open search, so callers make sure of that first. The criteria are the finder's,
    // which may differ from what has since been typed into the bar.
    rememberSearch(this.#search!.processObjectId, { ...this.__finder!.criteria, interests });
  }

  override onShow(): void {
    // Without a finder there are no grids to tell about the connection. #open starts the watch
    // once there are.
    if (this.__finder) this.#watch.start();
    super.onShow();
  }

  override onHide(): void {
    this.#watch.stop();
    super.onHide();
    // Stores folding that was changed since the last search, which no other step saves.
    if (this.__finder) this.#remember();
  }

  override destroy(): void {
    // Stopped first, so that no news of the connection reaches a bar and grids that are already
    // gone.
    this.#watch.stop();
    super.destroy();
  }
}

define("com.tarvonel.client.dpxsearchdelivery.ui.largemodern.api.ResultsView", "dpx.search.resultview", ResultsView);
