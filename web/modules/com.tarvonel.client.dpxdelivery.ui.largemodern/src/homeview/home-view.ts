import type { Event } from "#lib/api";
import { escapeMarkup, KLOR, packageName } from "#lib/utils";
import {
  DeliveryEngineImpl as WizardEngine,
  type WizardInfoModel,
} from "#modules/com.tarvonel.client.dpwdelivery/src/engine";
import type { Navigation, ViewOptions } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import { syncManager } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import type { DPXPageMetaModel, DPXPageModel } from "#modules/com.tarvonel.client.dpxdelivery/src/engine";
import { TransactionView } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/transaction-view";
import { translate } from "#modules/com.tarvonel.client.dpxdelivery/src/translate";
import { request } from "#modules/com.tarvonel.client.mvc/src/api";
import type { OfflineRecord } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { openConflict } from "#modules/com.tarvonel.client.toolspages.ui.largemodern/src/api";
import { type Component, define, viewport } from "#toolkit/toolkit";
import type { DeliveryDetails } from "../api/delivery-details.ts";
import { actionMenu } from "./action-menu.ts";
import { conflictTitle, findConflict } from "./conflict-title.ts";
import { SummaryCards } from "./summary-cards.ts";

export type ShownRecord = OfflineRecord & { Id: string };

/** A notice that comes too early would stand there before the sync's own one. */
const NOTICE_DELAY = 2000;

/** What a technician sees of a record: its page, with all that can be done from there. */
export class HomeView extends TransactionView {
  pageModel?: DPXPageMetaModel;
  dataModel?: DPXPageModel;
  readonly dpw = new WizardEngine();
  /** While the org works on a step of its own. */
  isAtServer = false;
  #sections!: DeliveryDetails;
  #cards?: SummaryCards;
  #isOutdated = false;
  /** Title and menu as they were drawn last. */
  readonly #shown: Navigation = {};

  /** The frame of the page is there while its data are on their way. */
  protected override updateOptions(_options: ViewOptions): void {
    this.setViewInfo({ windowTitle: "...", subTitle: "", backText: "Back", disableActionMenu: true });
    this.#sections = this.add<DeliveryDetails>({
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
    this.bind(syncManager(), "SYNC_STOPPED", this.#onSyncStopped, this);
    this.bind(this.dpw.getEventBus(), "DATA_LOADED", this.dpwDataLoaded, this);
    this.pageModel = this.deliveryEngine.getPageMetaData();
    this.#sections.addCls("dpx-delivery-loading-data");
    this.#sections.setDeliveryEngine(this.deliveryEngine);
    this.#sections.setModel(this.pageModel!);
    this.setViewInfo({ windowTitle: escapeMarkup(this.getObjectLabel()) });
    this.#cards = new SummaryCards(this.deliveryEngine);
    for (const [position, card] of this.#cards.components.entries()) this.#sections.insertPanel(position, card);
  }

  onDataUpdated({ data }: Event<DPXPageModel>): void {
    this.dataModel = data;
    this.#sections.removeCls("dpx-delivery-loading-data");
    this.#refresh();
    this.unblockApplication();
  }

  #refresh(): void {
    this.#cards?.update(this.dataModel!);
    if (KLOR.getClient().getApplicationParameter("enable-sla-clock")) this.#sections.addSLAClocks(this);
    this.#show({ subTitle: escapeMarkup(this.#name), backText: this.getObjectLabel() });
    void this.__checkConflictStatus();
    void this.#findWizards();
  }

  /** The record that the page shows, as it was read last. */
  getRecord(): ShownRecord | undefined {
    return this.dataModel?.getData()?.getRawValues() as ShownRecord | undefined;
  }

  get objectName(): string {
    return this.pageModel?.getHeaderMetaModel().objectName ?? "";
  }

  getObjectLabel(): string {
    return this.pageModel?.getObjectLabel(this.objectName) ?? "";
  }

  get #name(): string {
    return String(this.getRecord()?.getNameValue() ?? "");
  }

  /** The clock of a section that counts down to what the customer was promised. */
  createSLAClockView(): Component | undefined {
    const [definition] = KLOR.getClient().getDefinitionsFor("com.tarvonel.client.dpxdelivery.slaclock") ?? [];
    const { "class-name": className } = (definition?.config ?? {}) as { "class-name"?: string };
    if (!className || ![packageName("Service_Order__c"), "Case"].includes(this.objectName)) return undefined;
    const clock = KLOR.create<{ createSlaView(): Component | undefined }>(className, {
      rootId: this.getId(),
      object_data: this.dataModel!.getData(),
      objectType: this.objectName,
      user_info: this.pageModel!.getUserInfo(),
      object_settings: this.deliveryEngine.getSettings(),
    });
    return clock.createSlaView();
  }

  // When the record may have changed

  /** A page that nobody sees is read anew when the technician comes back to it. */
  #onSyncStopped({ data }: Event<{ syncType?: string }>): void {
    if (!syncManager().isDataSync(data?.syncType)) return;
    this.#isOutdated = true;
    if (this.#isShown) this.#catchUp();
  }

  override onShow(): void {
    if (this.#isOutdated) this.#catchUp();
  }

  #catchUp(): void {
    this.reload();
    setTimeout(() => this.#isShown && KLOR.Msg.toast({ text: translate("TODO", "Refreshing view") }), NOTICE_DELAY);
  }

  reload(): void {
    this.#isOutdated = false;
    this.deliveryEngine.notifyDataChange({ recordId: this.deliveryEngine.getRecordId() });
  }

  get #isShown(): boolean {
    return this.application.getCurrentView() === this;
  }

  /** Nothing changes under the technician's finger: an open menu stays until it is closed, and so does what is the same. */
  #show(info: Navigation): void {
    const menu = viewport().getMenu("right");
    if (menu && !menu.isHidden()) {
      menu.on("hide", () => this.isDestroyed || this.#show(info), undefined, { single: true });
      return;
    }
    const isNew = Object.entries(info).some(([name, value]) => this.#shown[name as keyof Navigation] !== value);
    Object.assign(this.#shown, info);
    if (isNew) this.setViewInfo(info);
  }

  // What can be done

  async #findWizards(): Promise<void> {
    await this.dpw.initAsync({ context: this, getRecord: this.getRecord, handler: () => undefined });
    void this.dpw.update(this.getRecord()?.Id, this.objectName);
  }

  async dpwDataLoaded({ data }: Event<WizardInfoModel>): Promise<void> {
    const menuItems = await actionMenu(this, data!);
    if (!this.isDestroyed) this.#show({ disableActionMenu: false, menuItems });
  }

  // What the server has refused

  async __checkConflictStatus(): Promise<void> {
    const recordId = this.deliveryEngine.getRecordId()!;
    const conflicts = await request(this.deliveryEngine, "DPXDELIVERY.CHECK_IF_CONFLICT", { recordId });
    if (this.isDestroyed) return;
    const isInConflict = conflicts.length > 0;
    const title = () => conflictTitle(this.getObjectLabel(), this.#name, () => void this.#resolveConflict());
    this.#show({ centerItem: isInConflict ? title() : undefined });
    if (!isInConflict || !this.#isShown) return;
    const text = "Changes to this item cannot be synchronized. Tap the sync error icon to resolve this issue.";
    KLOR.Msg.toast({ text: translate("TODO", text) });
  }

  async #resolveConflict(): Promise<void> {
    this.blockApplication();
    const conflict = await findConflict(this.getRecord()!.Id);
    this.unblockApplication();
    if (!this.#isShown) return;
    if (conflict) openConflict(conflict, { showViewInfo: false });
    else void this.__checkConflictStatus();
  }
}

define("com.tarvonel.client.dpxdelivery.ui.largemodern.homeview.HomeView", "dpx.delivery.homeview", HomeView);
