/*
 * Shows one search on a phone: a text field, a line with the count, and a list grouped by searched
 * object. Typing restarts nothing by itself; it schedules #take, which stores changed text in the
 * search model and calls performSearch. That hands the query to a Finder, whose answers come back
 * through #showResults and become rows by way of foundRows. Because the text lives in the search
 * model, the field can be filled with it when the view is built again.
 */
import { escapeMarkup, KLOR } from "#lib/utils";
import type { DPXSearchProcessMetaModel } from "#modules/com.tarvonel.client.dpxsearchdelivery/src/engine";
import { drawNamed, Finder, openRecord, SearchView } from "#modules/com.tarvonel.client.dpxsearchdelivery/src/screens";
import type { SearchResultSet } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxsearchdeliveryoperations";
import { translateSearch } from "#toolkit/core/texts";
import type { KLORLabel } from "#toolkit/shared/controls";
import type { KLORList } from "#toolkit/shared/data";
import type { KLORTextField } from "#toolkit/shared/form";
import { define, type Model } from "#toolkit/toolkit";
import { type FoundRow, foundRows } from "./found-rows.ts";

/** Milliseconds after the last key: nobody wants the results for half a word. */
const TYPING = 200;
/**
 * The record limit passed with each query. The total can be higher, which is why the count line
 * shows both numbers.
 */
const MOST = 25;

/** One of the searches. It looks for the typed text on the device, and remembers that text. */
export class ResultsView extends SearchView {
  /**
   * The search that the current Finder works for; undefined until performSearch has run.
   */
  #search?: DPXSearchProcessMetaModel;

  protected override updateOptions(): void {
    this.setViewInfo({ windowTitle: "...", backText: translateSearch("TAG0013", "Lists"), hideContextMenu: true });
  }

  /**
   * Rebuilds the view from nothing. Forgetting the search makes performSearch create a new Finder
   * even for the same search, and #build must come first because performSearch uses the list.
   */
  override ready(): void {
    this.removeAll();
    this.#search = undefined;
    const search = this.__findSearch();
    if (!search) return;
    this.setViewInfo({ windowTitle: search.name });
    this.#build(search);
    this.performSearch(search);
  }

  #build({ name, keyWord = "" }: DPXSearchProcessMetaModel): void {
    this.addCls("dpx-search");
    const hint = translateSearch("TAG0016", "Search");
    this.add([
      {
        xtype: "klor.horizontalpanel",
        cls: "dpx-search-bar",
        items: [
          {
            xtype: "klor.field.text",
            itemId: "keyWord",
            flex: 1,
            value: keyWord,
            ariaLabel: hint,
            placeHolder: hint,
            autoCapitalize: false,
            // A scan is complete at once, so it skips the typing delay.
            barcodeHandler: () => this.#take(this.#field.getValue()),
            listeners: {
              change: (field: KLORTextField, value: unknown) => this.searchChanged(field, value),
              // Enter only leaves the field, as the typed text is searched by the timer anyway.
              action: (field: KLORTextField) => field.blur(),
            },
          },
        ],
      },
      { xtype: "klor.label", itemId: "count", cls: "dpx-search-count", hidden: true },
      {
        xtype: "klor.list",
        itemId: "results",
        ariaLabel: name,
        cls: "klor-list",
        itemHeight: null,
        itemTpl: drawNamed,
        grouped: true,
        scrollToTopOnRefresh: false,
        store: KLOR.create("klor.store", {
          grouper: { groupFn: (row: Model) => String(row.get("searchName")), sortProperty: "index" },
        }),
        listeners: { select: (list: KLORList, row: Model) => this.onSearchResultSelect(list, row) },
      },
    ]);
    const field = this.#field;
    // on-screen keyboards also insert whole words, without a key event
    const onInput = () => this.searchChanged(field, field.getValue());
    // The change listener may report the same text again; #take then finds it already stored and
    // does nothing.
    field.__input.addEventListener("input", onInput, { signal: this.__lifetime });
  }

  get #field(): KLORTextField {
    return this.down<KLORTextField>("#keyWord")!;
  }

  get #list(): KLORList {
    return this.down<KLORList>("#results")!;
  }

  protected get __foundCount(): number {
    return this.#list.getStore()!.getCount();
  }

  /**
   * The view's id keeps the timers of several views apart.
   */
  get #typing(): string {
    return `${this.getId()}.typing`;
  }

  /** Searches when nothing more is typed. */
  searchChanged(_field: KLORTextField, value: unknown): void {
    KLOR.timer.job(this.#typing, TYPING, () => this.#take(value));
  }

  /**
   * Cancels the pending job first, so that a scan isn't followed by a search for text typed before
   * it.
   */
  #take(value: unknown): void {
    KLOR.timer.cancelJob(this.#typing);
    const search = this.#search;
    const keyWord = String(value ?? "").trim();
    // Compares trimmed text, so "pump " after "pump" starts no new search, and an empty field
    // equals a search without a stored text.
    if (!search || keyWord === (search.keyWord ?? "")) return;
    search.keyWord = keyWord;
    this.performSearch(search);
  }

  /** Looks for the text that the search remembers. */
  performSearch(search: DPXSearchProcessMetaModel): void {
    // A Finder belongs to one search, so the previous one is stopped before another takes its
    // place. Further texts for the same search reuse it.
    if (search !== this.#search) {
      this.__finder?.stop();
      this.__finder = new Finder(this.__engine, search, (results) => this.#showResults(results));
      this.#search = search;
    }
    // Refreshing keeps the scroll position, so a new query has to return to the top itself.
    this.#list.getScrollable()?.scrollTo(null, 0);
    void this.__find({ keyWord: search.keyWord ?? "", operator: "Contains", recordLimit: MOST });
  }

  /** Covers only the results, so that the technician can go on typing. */
  protected override __showProgress(isSearching: boolean): void {
    super.__showProgress(isSearching);
    // Gives the list an empty mask configuration while searching, and false afterwards.
    this.#list.setMasked(isSearching && {});
  }

  #showResults(results: SearchResultSet[]): void {
    const rows = results.flatMap((result) => this.buildSearchResultsData(result));
    // The first error replaces the count, but rows from the other objects are still shown.
    const failure = results.find(({ error }) => error)?.error;
    // Adds up the matches of all objects, not the rows: totals of 40 and 3 with 25 and 3 rows read
    // "28 of 43 items found".
    const totalCount = results.reduce((total, result) => total + result.totalCount, 0);
    if (failure) this.#tellAbove(failure);
    else this.setResultCountMessage(totalCount, rows.length);
    // After an error the empty list stays silent, since "No results found" would be untrue.
    this.#list.setEmptyText(failure ? "" : escapeMarkup(translateSearch("TAG0014", "No results found")));
    this.#list.getStore()!.setData(rows);
  }

  /** The rows for one of the searched objects. */
  buildSearchResultsData(result: SearchResultSet): FoundRow[] {
    // Needs a current search, whose details tell which object the result belongs to. A result for
    // an object that isn't among them gives no rows.
    return foundRows(this.#search!.searchDetails, result);
  }

  setResultCountMessage(totalCount: number, displayCount: number): void {
    const count = translateSearch("TAG0011", "{{displayCount}} of {{totalCount}} items found");
    this.#tellAbove(totalCount > 0 ? KLOR.string.substitute(count, { displayCount, totalCount }) : "");
  }

  /**
   * Escapes the text because setHtml takes markup, and hides the label when there is nothing to
   * tell.
   */
  #tellAbove(text: string): void {
    const label = this.down<KLORLabel>("#count")!;
    label.setHtml(escapeMarkup(text));
    label.setHidden(!text);
  }

  onSearchResultSelect(_list: KLORList, row: Model): void {
    void openRecord(String(row.get("Id")));
  }

  override destroy(): void {
    // A job left pending would call #take on a destroyed view.
    KLOR.timer.cancelJob(this.#typing);
    super.destroy();
  }
}

define("com.tarvonel.client.dpxsearchdelivery.ui.phone.api.ResultsView", "dpx.search.results", ResultsView);
