/*
 * Lists the configured searches by name and description, and opens the chosen one in the
 * "searchresults" view. ready builds the rows from the engine's model, the list's select event
 * leads to onSearchSelect, and the row's searchId goes along as an option. Subclasses supply the
 * title.
 */
import { html, type TemplateResult } from "lit-html";
import { View } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import { translateSearch } from "#toolkit/core/texts";
import type { KLORList } from "#toolkit/shared/data";
import type { Model, Row } from "#toolkit/toolkit";
import type { DeliveryEngineImpl } from "../engine.ts";

/** The list of searches. A tap opens one. */
export abstract class SearchesView extends View {
  protected abstract get title(): string;

  protected override updateOptions(): void {
    this.setViewInfo({ windowTitle: this.title, backText: this.title, subTitle: "", hideContextMenu: true });
  }

  override ready(): void {
    // Without this, another call of ready would add a second list beside the first.
    this.removeAll();
    const searches = (this.deliveryEngine as DeliveryEngineImpl).getMetaModel();
    this.add({
      xtype: "klor.list",
      itemId: "list",
      ariaLabel: this.title,
      cls: "klor-list",
      itemHeight: null,
      data: searches.map(({ name, description, processObjectId }) => ({
        name,
        description,
        searchId: processObjectId,
      })),
      itemTpl: drawNamed,
      emptyText: translateSearch("TAG0015", "No searches found.  Contact your administrator"),
      listeners: { select: (list: KLORList, search: Model) => this.onSearchSelect(list, search) },
    });
  }

  onSearchSelect(_list: KLORList, record: Model): void {
    if (!this.__isCurrent) return; // a second tap must not open a second search
    // SearchView reads this searchId option and looks up the search whose processObjectId equals
    // it.
    this.changeView({ view: "searchresults", options: { searchId: record.get("searchId"), record } });
  }
}

/** A name, with its explanation below. */
export function drawNamed({ name, description }: Row): TemplateResult {
  // A search without a description has "" here, so the second block is left out.
  return html`<div class="x-row-name">${name}</div>
    ${description && html`<div class="x-row-text">${description}</div>`}`;
}
