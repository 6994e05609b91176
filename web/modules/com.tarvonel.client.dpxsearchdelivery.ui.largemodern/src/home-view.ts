import { html, type TemplateResult } from "lit-html";
import { syncManager, View } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import type { DeliveryEngineImpl } from "#modules/com.tarvonel.client.dpxsearchdelivery/src/engine";
import type { KLORList } from "#modules/com.tarvonel.client.ui.components.modern/src/data";
import { define, type Model, type Row } from "#toolkit/toolkit";
import { forgetFolding } from "./memory.ts";
import { translate } from "./translate.ts";

/** What can be searched. A tap opens the search. */
export class HomeView extends View {
  /** A second tap must not open a second search over the first. */
  #isLeaving = false;

  protected override initialize(): void {
    super.initialize();
    this.bind(syncManager(), "SYNC_COMPLETED", () => this.syncCompleteRefresh());
  }

  protected override updateOptions(): void {
    const title = translate("IPAD.IPAD006_TAG239", "Explore");
    this.setViewInfo({ windowTitle: title, backText: title, subTitle: "", hideContextMenu: true });
  }

  override ready(): void {
    this.#isLeaving = false;
    this.removeAll();
    const searches = (this.deliveryEngine as DeliveryEngineImpl).getMetaModel();
    this.add({
      xtype: "klor.list",
      itemId: "list",
      ariaLabel: translate("IPAD.IPAD006_TAG239", "Explore"),
      cls: "klor-list",
      itemHeight: null,
      data: searches.map(({ name, description, processObjectId }) => ({
        name,
        description,
        searchId: processObjectId,
      })),
      itemTpl: drawSearch,
      emptyText: translate("TAG0015", "No searches found.  Contact your administrator"),
      listeners: { select: (list: KLORList, search: Model) => this.onSearchSelect(list, search) },
    });
  }

  onSearchSelect(_list: KLORList, record: Model): void {
    if (this.#isLeaving) return;
    this.#isLeaving = true;
    this.changeView({ view: "searchresults", options: { searchId: record.get("searchId"), record } });
  }

  override onShow(): void {
    this.#isLeaving = false;
  }

  /** An open search does this itself. */
  syncCompleteRefresh(): void {
    const type = syncManager().getSyncType();
    if (!this.isHidden() && (type === "ONECALLSYNC" || type === "AGGRESSIVE")) forgetFolding();
  }

  override destroy(): void {
    if (!this.isDestroyed) forgetFolding();
    super.destroy();
  }
}

function drawSearch({ name, description }: Row): TemplateResult {
  return html`<div class="x-row-name">${name}</div>
    ${description && html`<div class="x-row-text">${description}</div>`}`;
}

define("com.tarvonel.client.dpxsearchdelivery.ui.largemodern.api.HomeView", "dpx.search.home", HomeView);
