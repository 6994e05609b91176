/*
 * Shows the results for one searched object as a foldable table and handles taps on its rows. The
 * view first calls showResult, which sets the columns, the error and the rows, and then
 * showCounts, which builds the title from what showResult has stored. Downloads run outside the
 * grid and hold on to their row, so new results must reuse that row. The sort order is kept for
 * each store through memory.ts.
 */
import { escapeMarkup, KLOR } from "#lib/utils";
import type { DPXSearchDetailMetaModel } from "#modules/com.tarvonel.client.dpxsearchdelivery/src/engine";
import { idOf, openRecord, storeIdOf } from "#modules/com.tarvonel.client.dpxsearchdelivery/src/screens";
import type {
  SearchResult,
  SearchResultSet,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxsearchdeliveryoperations";
import {
  CollapsibleGrid,
  type CollapsibleGridOptions,
} from "#modules/com.tarvonel.client.ui.components.modern/src/controls";
import { translateSearchWords } from "#toolkit/core/texts";
import { type Accessors, type Defaults, define, type Model, type Row } from "#toolkit/toolkit";
import { recallOrder, rememberOrder } from "../memory.ts";
import { fieldColumn, infoColumn, onlineColumn } from "./columns.ts";
import { cancelDownloadRecord, downloadRecord, findComing } from "./download-record.ts";
import { RecordViewPopOver } from "./record-popover.ts";
import { ResultRow, rowOf } from "./result-row.ts";
import { type Counts, resultTitle } from "./result-title.ts";
import { stateOf } from "./row-state.ts";

export interface SearchResultGridOptions extends CollapsibleGridOptions {
  currentSearchDetails: DPXSearchDetailMetaModel;
  /**
   * Makes room on narrow screens by showing three field columns instead of four.
   */
  hide4thColumn?: boolean;
  initialTitle?: string;
}

/** More columns would be too narrow to read. The other fields are shown by a button in each row. */
const MOST_COLUMNS = 4;

export interface SearchResultGrid extends Accessors<Pick<SearchResultGridOptions, "hide4thColumn">> {}

/** The results for one object. */
export class SearchResultGrid extends CollapsibleGrid<SearchResultGridOptions> {
  static override readonly options: Defaults<SearchResultGrid> = {
    ...CollapsibleGrid.options,
    hide4thColumn: false,
    responsiveConfig: { wideScreen: { hide4thColumn: false }, narrowScreen: { hide4thColumn: true } },
  };

  readonly currentSearchDetails!: DPXSearchDetailMetaModel;
  /** The title, as markup, before the number of results is added. */
  readonly initialTitle!: string;
  /**
   * Set by showResult, and used for the columns as well as for the title.
   */
  #includesOnline = false;
  #error?: string;

  protected override __prepare(settings: SearchResultGridOptions): SearchResultGridOptions {
    // The label is plain text and gets escaped, but a title given in the settings is used as
    // markup as it stands.
    const { title = escapeMarkup(settings.currentSearchDetails.targetObjectLabel) } = settings;
    const storeId = storeIdOf(settings.currentSearchDetails);
    return super.__prepare({
      itemId: gridIdOf(settings.currentSearchDetails),
      title,
      initialTitle: title,
      collapsible: true,
      disableSelection: true,
      store: KLOR.create("klor.store", { storeId, model: ResultRow, sorters: recallOrder(storeId) }),
      ...settings,
    });
  }

  override initialize(): void {
    super.initialize();
    this.#arrange();
    this.on("itemtap", this.onItemTap, this, { own: true });
    // Stores the order under the store's id, which is where __prepare looks for it when the grid
    // is next built.
    this.on("sort", () => rememberOrder(this.getStore()!), undefined, { own: true });
  }

  protected updateHide4thColumn(): void {
    // The option can be set before the search details are there. In that case initialize arranges
    // the columns later.
    if (this.currentSearchDetails) this.#arrange();
  }

  #arrange(): void {
    // Columns given in the settings are left as they are.
    if (this.__settings.columns) return;
    const { currentSearchDetails } = this;
    const columns = currentSearchDetails.fields.map(fieldColumn);
    // With six fields, a wide screen shows four and a narrow one three. Online results add the
    // column of signs, and the info button always comes last. The popover gets the columns of all
    // six fields.
    this.setColumns([
      ...columns.slice(0, MOST_COLUMNS - (this.getHide4thColumn() ? 1 : 0)),
      ...(this.#includesOnline ? [onlineColumn()] : []),
      infoColumn((record) => RecordViewPopOver.create({ record, columns, currentSearchDetails }).show()),
    ]);
  }

  get #rows(): ResultRow[] {
    return (this.getStore()?.getRange() ?? []) as ResultRow[];
  }

  /** A record that is being downloaded keeps its row. */
  showResult(result: SearchResultSet, includesOnline: boolean): void {
    // The columns are rebuilt only when online results come or go, not with each answer.
    if (includesOnline !== this.#includesOnline) {
      this.#includesOnline = includesOnline;
      this.#arrange();
    }
    this.#error = result.error;
    this.setEmptyText(escapeMarkup(result.error ?? translateSearchWords("No records to display.")));
    this.setOrder(result.order);
    // setData replaces all rows, so rowFor puts back those that are being downloaded.
    this.getStore()!.setData(result.MapStringMap.map((record) => rowFor(record, this.currentSearchDetails)));
  }

  showCounts(counts: Omit<Counts, "includesOnline">): void {
    this.setTitle(
      resultTitle(this.initialTitle, { ...counts, includesOnline: this.#includesOnline, error: this.#error }),
    );
  }

  setConnected(isConnected: boolean): void {
    // Uses filter and not some, because each row must be told, and some would stop at the first
    // that changes. The grid is then drawn once for all of them.
    const changed = this.#rows.filter((row) => row.setConnected(isConnected));
    if (changed.length > 0) this.__draw();
  }

  /** In a row that is only on the server, only the sign can be tapped. */
  onItemTap(_grid: this, _index: number, _element: HTMLElement, row: Model, event: Event): void {
    const { isOnline, recordId } = stateOf(row);
    const isOn = (cls: string) => (event.target as Element).closest(`.${cls}`) !== null;
    // the second tap of a habitual double tap mustn't cancel the download that the first one has begun
    const isMeant = (event as UIEvent).detail < 2;
    // A record on the device opens wherever the row is tapped.
    if (!isOnline) void openRecord(recordId);
    else if (isOn("dpxsearch-dod-cancel-link") && isMeant) cancelDownloadRecord(row);
    else if (isOn("dpxsearch-download-icon")) void downloadRecord(row, this.currentSearchDetails);
  }
}

export function gridIdOf({ detailObjectId }: Pick<DPXSearchDetailMetaModel, "detailObjectId">): string {
  return `search-result-obj-grid-${detailObjectId}`;
}

/**
 * Returns the row that the download holds, if there is one. With a fresh row, the grid would offer
 * the download again and never show how the running one ends.
 */
function rowFor(record: SearchResult, searched: DPXSearchDetailMetaModel): ResultRow | Row {
  const row = rowOf(record, searched);
  const coming = findComing(idOf(record));
  coming?.set(row); // another search may have other fields
  return coming instanceof ResultRow ? coming : row;
}

define(
  "com.tarvonel.client.dpxsearchdelivery.ui.largemodern.api.SearchResultGrid",
  "dpxsearch.dpxsearchresultgrid",
  SearchResultGrid,
);
