import type { Event } from "#lib/api";
import { escapeMarkup, KLOR } from "#lib/utils";
import type { ViewOptions } from "#modules/com.tarvonel.client.dpxconsole.ui.largemodern/src/console";
import type { DPXPageMetaModel, DPXPageModel } from "#modules/com.tarvonel.client.dpxdelivery/src/engine";
import type { OfflineRecord } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { type Component, define } from "#toolkit/toolkit";
import { TransactionView } from "../api/transaction-view.ts";

/** The sections of a page. */
type Sections = Component & { setDeliveryEngine(engine: unknown): void; setModel(page: DPXPageMetaModel): void };

/** What a technician sees of a record: its page, with all that can be done from there. */
export class HomeView extends TransactionView {
  pageModel?: DPXPageMetaModel;
  dataModel?: DPXPageModel;
  #sections!: Sections;

  /** The frame of the page is there while its data are on their way. */
  protected override updateOptions(_options: ViewOptions): void {
    this.setViewInfo({ windowTitle: "...", subTitle: "", backText: "Back", disableActionMenu: true });
    this.#sections = this.add<Sections>({
      xtype: "dpx.delivery.sections",
      itemId: "deliverySections",
      cls: "dpx-delivery-sections",
      flex: 1,
      view: this,
      readOnly: true,
      contentScrollable: KLOR.getClient().isLaptop() ? "both" : "vertical",
    });
  }

  /** The page stays covered until its data are there. */
  override ready(): void {
    this.bind(this.deliveryEngine.getEventBus(), "DATA_LOADED", this.onDataUpdated, this);
    this.followEngine();
    this.blockApplication();
    this.pageModel = this.deliveryEngine.getPageMetaData();
    this.#sections.addCls("dpx-delivery-loading-data");
    this.#sections.setDeliveryEngine(this.deliveryEngine);
    this.#sections.setModel(this.pageModel!);
    this.setViewInfo({ windowTitle: escapeMarkup(this.getObjectLabel()) });
  }

  onDataUpdated({ data }: Event<DPXPageModel>): void {
    this.#sections.removeCls("dpx-delivery-loading-data");
    this.dataModel = data;
    const name = escapeMarkup(String(this.getRecord()?.getNameValue() ?? ""));
    this.setViewInfo({ subTitle: name, backText: this.getObjectLabel() });
    this.unblockApplication();
  }

  /** The record that the page shows, as it was read last. */
  getRecord(): OfflineRecord | undefined {
    return this.dataModel?.getData()?.getRawValues() as OfflineRecord | undefined;
  }

  getObjectLabel(): string {
    return this.pageModel?.getObjectLabel(this.pageModel.getHeaderMetaModel().objectName) ?? "";
  }
}

define("com.tarvonel.client.dpxdelivery.ui.largemodern.homeview.HomeView", "dpx.delivery.homeview", HomeView);
