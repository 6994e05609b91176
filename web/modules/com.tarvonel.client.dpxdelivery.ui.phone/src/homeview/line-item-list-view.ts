import { html, type TemplateResult } from "lit-html";
import { KLOR } from "#lib/utils";
import type { DPXPageField } from "#modules/com.tarvonel.client.dpxdelivery/src/engine";
import { TransactionView } from "#modules/com.tarvonel.client.dpxdelivery/src/screens";
import { translate } from "#modules/com.tarvonel.client.dpxdelivery/src/translate";
import { define, type Model, type Row } from "#toolkit/toolkit";
import { KLORModel } from "#toolkit/touch/data";

export class LineItemsModel extends KLORModel {
  static override readonly fields = ["name", "description", "descriptionHeader", "Id", "data"];
}

/** The lines of a section, each by its first two fields. A tap opens the line. */
export class LineItemListView extends TransactionView {
  /** A second tap must not open a second line. */
  #isLeaving = false;

  override ready(): void {
    const path = `details.${this.getOption("detailId")}`;
    const page = this.deliveryEngine.getMetaModel()!;
    const section = page.getDetailMetaModel()!.getDetail(path)!;
    const { lines } = this.deliveryEngine.getTargetData()!.getDetailValueFromPath(path);
    const [first, second] = section.getChildNode("fields") as DPXPageField[];
    const rows = lines.map((line) => ({
      name: first && line[first.fieldName],
      description: second && line[second.fieldName],
      descriptionHeader: second?.fieldLabel,
      Id: line.Id,
      data: line,
    }));
    const backText = page.getObjectLabel(section.objectName);
    this.setViewInfo({ windowTitle: section.title, backText, menuItems: "wizards" });
    this.add({
      xtype: "klor.list",
      cls: "klor-list",
      ariaLabel: section.title,
      itemHeight: null,
      store: KLOR.create("klor.store", { model: LineItemsModel, data: rows }),
      itemTpl: drawLine,
      emptyText: translate("TAG0062", "No records found"),
      listeners: { select: (_list: unknown, row: Model) => this.#open(row.get("Id")) },
    });
  }

  override onShow(): void {
    this.#isLeaving = false;
  }

  #open(recordId: unknown): void {
    if (this.#isLeaving) return;
    this.#isLeaving = true;
    this.changeView({ view: "linedetails", options: { recordId, detailId: this.getOption("detailId") } });
  }
}

function drawLine({ name, description, descriptionHeader }: Row): TemplateResult {
  return html`<div class="x-row-name">${name}</div>
    ${descriptionHeader && html`<div class="x-row-text">${descriptionHeader}: ${description}</div>`}`;
}

const api = "com.tarvonel.client.dpxdelivery.ui.phone.api";
define(`${api}.LineItemsModel`, undefined, LineItemsModel);
define(`${api}.LineItemListView`, "dpx.delivery.lineitems", LineItemListView);
