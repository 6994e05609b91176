import { escapeMarkup, KLOR } from "#lib/utils";
import type { DPXSearchProcessMetaModel } from "#modules/com.tarvonel.client.dpxsearchdelivery/src/engine";
import { drawNamed, Finder, openRecord, SearchView } from "#modules/com.tarvonel.client.dpxsearchdelivery/src/screens";
import type { SearchResultSet } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxsearchdeliveryoperations";
import { translateSearch } from "#toolkit/core/texts";
import type { KLORLabel } from "#toolkit/shared/controls";
import type { KLORList } from "#toolkit/shared/data";
import type { KLORTextField } from "#toolkit/shared/form";
import { define, type Model } from "#toolkit/toolkit";
import { foundRows } from "./found-rows.ts";

/** Milliseconds after the last key: nobody wants the results for half a word. */
const TYPING = 200;
const MOST = 25;

/** One of the searches. It looks for the typed text on the device, and remembers that text. */
export class ResultsView extends SearchView {
  #search?: DPXSearchProcessMetaModel;

  protected override updateOptions(): void {
    this.setViewInfo({ windowTitle: "...", backText: translateSearch("TAG0013", "Lists"), hideContextMenu: true });
  }

  override ready(): void {
    this.removeAll();
    this.#search = this.findSearch();
    if (!this.#search) return;
    this.setViewInfo({ windowTitle: this.#search.name });
    this.#build(this.#search);
    this.finder = new Finder(this.engine, this.#search, (results) => this.#showResults(results));
    this.performSearch();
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
            barcodeHandler: () => this.#take(),
            listeners: { change: () => this.#takeSoon(), action: (field: KLORTextField) => field.blur() },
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
        listeners: { select: (_list: KLORList, row: Model) => void openRecord(String(row.get("Id")), this) },
      },
    ]);
    const { input } = this.#field;
    // on-screen keyboards also insert whole words, without a key event
    input.addEventListener("input", () => this.#takeSoon(), { signal: this.lifetime });
  }

  get #field(): KLORTextField {
    return this.down<KLORTextField>("#keyWord")!;
  }

  get #list(): KLORList {
    return this.down<KLORList>("#results")!;
  }

  protected get foundCount(): number {
    return this.#list.getStore()!.getCount();
  }

  get #typing(): string {
    return `${this.getId()}.typing`;
  }

  #takeSoon(): void {
    KLOR.timer.job(this.#typing, TYPING, () => this.#take());
  }

  #take(): void {
    KLOR.timer.cancelJob(this.#typing);
    const keyWord = String(this.#field.getValue() ?? "").trim();
    if (keyWord === (this.#search!.keyWord ?? "")) return;
    this.#search!.keyWord = keyWord;
    this.performSearch();
  }

  /** Looks for the text that the search remembers. */
  performSearch(): void {
    this.#list.getScrollable()?.scrollTo(null, 0);
    void this.find({ keyWord: this.#search!.keyWord ?? "", operator: "Contains", recordLimit: MOST });
  }

  /** Covers only the results, so that the technician can go on typing. */
  protected override showProgress(isSearching: boolean): void {
    super.showProgress(isSearching);
    this.#list.setMasked(isSearching && {});
  }

  #showResults(results: SearchResultSet[]): void {
    const rows = foundRows(this.#search!.searchDetails, results);
    const totalCount = results.reduce((total, result) => total + result.totalCount, 0);
    const failure = results.find(({ error }) => error)?.error;
    const count = translateSearch("TAG0011", "{{displayCount}} of {{totalCount}} items found");
    const label = this.down<KLORLabel>("#count")!;
    label.setHtml(escapeMarkup(failure ?? KLOR.string.substitute(count, { displayCount: rows.length, totalCount })));
    label.setHidden(totalCount === 0 && !failure);
    this.#list.setEmptyText(failure ? "" : escapeMarkup(translateSearch("TAG0014", "No results found")));
    this.#list.getStore()!.setData(rows);
  }

  override destroy(): void {
    KLOR.timer.cancelJob(this.#typing);
    super.destroy();
  }
}

define("com.tarvonel.client.dpxsearchdelivery.ui.phone.api.ResultsView", "dpx.search.results", ResultsView);
