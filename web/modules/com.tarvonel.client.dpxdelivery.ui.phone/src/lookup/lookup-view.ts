/*
 * Finds records by a keyword and lists them, starting with an empty keyword so that there is
 * something to choose from before any typing. A change of the text goes through searchChanged,
 * which ignores a repeated keyword, to doLookup, which starts the inherited search. Its rows
 * arrive in __showRows, and a failure in __tellFailure, which makes the same keyword searchable
 * again.
 */
import { html, type TemplateResult } from "lit-html";
import { escapeMarkup, KLOR } from "#lib/utils";
import { RecordLookup, resultFieldsOf } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/lookup";
import { translatePage, translatePageWords } from "#toolkit/core/texts";
import { cellText } from "#toolkit/fields/cell-texts";
import type { KLORList } from "#toolkit/shared/data";
import { define, type Model, type Row } from "#toolkit/toolkit";

/** The name, and two more fields in case several records have the same name. */
const MOST_LINES = 3;

/** Searches for records while the technician is typing. */
export class LookupView extends RecordLookup {
  /** The last keyword, unless its search has failed. */
  #keyword?: string;
  /**
   * Belongs to the rows that are in the list now; #drawRow uses it to pick and format their
   * values.
   */
  #fields: ReturnType<typeof resultFieldsOf> = [];

  override initialize(): void {
    super.initialize();
    this.addCls("dpx-lookup-page");
  }

  protected override __build(): void {
    // The title contains markup of its own, which is why #title escapes the field's label before
    // inserting it.
    this.setViewInfo({ windowTitle: this.#title, overrideHtmlEncode: true });
    const name = translatePage("TAG0079", "Search");
    this.add([
      {
        xtype: "klor.horizontalpanel",
        cls: "dpx-search-bar",
        items: [
          {
            xtype: "klor.field.text",
            itemId: "lookupText",
            flex: 1,
            ariaLabel: name,
            placeHolder: name,
            changeOnKey: true,
            enableBarcode: KLOR.getClient().isBarCodeEnabled(),
            listeners: { change: this.searchChanged.bind(this) },
          },
        ],
      },
      {
        xtype: "klor.list",
        itemId: "list",
        cls: "klor-list",
        ariaLabel: translatePageWords("Search results"),
        itemHeight: null,
        itemTpl: (row: Row) => this.#drawRow(row),
        store: this.createStore(),
        listeners: { select: (list: KLORList, row: Model) => this.onSelect(list, row) },
      },
    ]);
    // Comes after the list has been added, since the rows found are loaded into that list's store.
    this.doLookup("");
  }

  get #title(): string {
    const template = translatePage("TAG0047", "Find <span class='dpx-titlebar-fieldname'>{{fieldName}}</span>");
    return KLOR.string.substitute(template, { fieldName: escapeMarkup(this.field.fieldLabel) });
  }

  #drawRow(row: Row): TemplateResult {
    // The first field is the heading, the others follow below it. Empty ones are dropped: with a
    // name, no city and a phone number, the row has two lines and no gap.
    const [name, ...others] = this.#fields.map((field) => cellText(field, row[field.fieldName]));
    return html`<div class="x-row-name">${name}</div>
      ${others.filter(Boolean).map((text) => html`<div class="x-row-text">${text}</div>`)}`;
  }

  /** Also called when the technician leaves the field to tap a row, which must not move: searches only if the text is new. */
  searchChanged(_field: unknown, text: unknown): void {
    // A cleared field may report null or undefined, and both count as the empty keyword.
    const keyword = String(text ?? "");
    if (keyword !== this.#keyword) this.doLookup(keyword);
  }

  doLookup(keyword: string): void {
    // Remembered before the search begins, so a change event with the same text during the search
    // doesn't start it a second time.
    this.#keyword = keyword;
    this.__search({ keyword, bOverrideRelatedLookup: false, searchOperator: "contains", callType: "DATA" });
  }

  onSelect(_list: KLORList, row: Model): void {
    this.doSelect(row);
  }

  protected override __showRows(rows: Row[]): void {
    // The fields must be in place before the rows are loaded, because drawing a row reads them.
    this.#fields = resultFieldsOf(this.__lookup!, MOST_LINES);
    this.getList().getStore()!.loadData(rows);
  }

  protected override __tellFailure(): void {
    // No text equals undefined, so the next change event searches again even if the keyword is the
    // same.
    this.#keyword = undefined;
    super.__tellFailure();
  }
}

define("com.tarvonel.client.dpxdelivery.ui.phone.lookupview.LookupView", undefined, LookupView);
