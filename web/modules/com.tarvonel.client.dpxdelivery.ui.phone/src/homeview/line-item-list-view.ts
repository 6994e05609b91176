/*
 * Lists the lines that one section of the open record has in the engine. The section's layout is
 * looked up once, and the store is filled before the list is created. Each later DATA_LOADED event
 * fills the same store again, so the list follows changes without being rebuilt. A tap hands on
 * the line's id together with the section's, since the details page needs both.
 */
import { html, type TemplateResult } from "lit-html";
import { KLOR } from "#lib/utils";
import type { DPXPageDetail } from "#modules/com.tarvonel.client.dpxdelivery/src/engine";
import { TransactionView } from "#modules/com.tarvonel.client.dpxdelivery/src/screens";
import { translatePage } from "#toolkit/core/texts";
import { cellText } from "#toolkit/fields/cell-texts";
import { KLORModel, type KLORStore } from "#toolkit/shared/data";
import { define, type Model, type Row } from "#toolkit/toolkit";

export class LineItemsModel extends KLORModel {
  /**
   * The name and description are texts ready for display, while data keeps the whole line they
   * were made from.
   */
  static override readonly fields = ["name", "description", "descriptionHeader", "Id", "data"];
}

/** The current lines of a section, each with its first two fields. A tap opens the line. */
export class LineItemListView extends TransactionView {
  readonly #store = KLOR.create<KLORStore>("klor.store", { model: LineItemsModel });
  #section!: DPXPageDetail;

  override ready(): void {
    const page = this.deliveryEngine.getMetaModel()!;
    // Must be set before #showLines runs, which takes the fields to show from it.
    this.#section = page.getDetailMetaModel()!.getDetail(this.#path)!;
    const { title, objectName } = this.#section;
    this.setViewInfo({ windowTitle: title, backText: page.getObjectLabel(objectName), menuItems: "wizards" });
    this.#showLines();
    // If the section carries a __mistake, an empty list shows that text instead of saying that
    // there are no records.
    this.add({
      xtype: "klor.list",
      cls: "klor-list",
      ariaLabel: title,
      itemHeight: null,
      scrollToTopOnRefresh: false, // a sync may refill it at any time
      store: this.#store,
      itemTpl: drawLine,
      emptyText: this.#section.__mistake ?? translatePage("TAG0062", "No records found"),
      listeners: { select: (_list: unknown, row: Model) => this.#open(row.get("Id")) },
    });
    // The method is passed without its object, so this is given as the scope; #showLines couldn't
    // reach its private fields otherwise.
    this.bind(this.deliveryEngine.getEventBus(), "DATA_LOADED", this.#showLines, this);
  }

  get #path(): string {
    // The same path leads to the section's layout and to its data: the detailId "L1" gives
    // "details.L1" for both.
    return `details.${this.getOption("detailId")}`;
  }

  #showLines(): void {
    const { lines } = this.deliveryEngine.getTargetData()!.getDetailValueFromPath(this.#path);
    // A section may show fewer than two fields. The missing one is undefined here, and so are the
    // texts that depend on it.
    const [first, second] = this.#section.shownFields;
    const rows = lines.map((line) => ({
      name: first && cellText(first, line[first.fieldName]),
      description: second && cellText(second, line[second.fieldName]),
      descriptionHeader: second?.fieldLabel,
      Id: line.Id,
      data: line,
    }));
    this.#store.setData(rows);
  }

  #open(recordId: unknown): void {
    if (!this.__isCurrent) return; // a second tap must not open a second line
    this.changeView({ view: "linedetails", options: { recordId, detailId: this.getOption("detailId") } });
  }
}

/**
 * Without a second field there is no header, and the second line of the row is left out. An empty
 * description still shows its header and the colon.
 */
function drawLine({ name, description, descriptionHeader }: Row): TemplateResult {
  return html`<div class="x-row-name">${name}</div>
    ${descriptionHeader && html`<div class="x-row-text">${descriptionHeader}: ${description}</div>`}`;
}

const api = "com.tarvonel.client.dpxdelivery.ui.phone.api";
define(`${api}.LineItemsModel`, undefined, LineItemsModel);
define(`${api}.LineItemListView`, "dpx.delivery.lineitems", LineItemListView);
