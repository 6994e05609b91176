/*
 * Shows a record read-only in one sections component, with summary cards, an optional deadline
 * clock and a menu. `ready` hands the engine and page model to the sections and marks them as
 * loading; `__showData` lifts the mark, fills in the title and starts the conflict check. That
 * check runs on its own and may replace the title with one that opens the conflict. After each
 * wait in the conflict code the page may be gone or covered, so its state is checked again before
 * going on.
 */
import { escapeMarkup, KLOR, packageField, packageName } from "#lib/utils";
import type { WizardInfoModel } from "#modules/com.tarvonel.client.dpwdelivery/src/engine";
import type { DPXPageModel } from "#modules/com.tarvonel.client.dpxdelivery/src/engine";
import { RecordHome, SummaryCards } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/home";
import { request } from "#modules/com.tarvonel.client.mvc/src/api";
import { openConflict } from "#modules/com.tarvonel.client.toolspages.ui.largemodern/src/api";
import { translatePageWords } from "#toolkit/core/texts";
import { type Component, define, type ItemSettings } from "#toolkit/toolkit";
import type { DeliveryDetails } from "../api/delivery-details.ts";
import { actionMenu } from "./action-menu.ts";
import { conflictTitle, findConflict } from "./conflict-title.ts";
import { RecordActions } from "./record-actions.ts";

/** A record's page on tablets and laptops, with a menu of everything that can be done from there. */
export class HomeView extends RecordHome {
  readonly __steps = new RecordActions(this);
  /**
   * Set by `__createFrame`, which must have run before `ready` or `__showData` use it.
   */
  #sections!: DeliveryDetails;

  protected override __createFrame(): void {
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

  override ready(): void {
    super.ready();
    this.#sections.addCls("dpx-delivery-loading-data");
    this.#sections.setDeliveryEngine(this.deliveryEngine);
    this.#sections.setModel(this.pageModel!);
    this.setViewInfo({ windowTitle: escapeMarkup(this.getObjectLabel()) });
    this.__cards = new SummaryCards(this.deliveryEngine, { delivery: this.deliveryEngine });
    // Each card is inserted at its own index, so the cards keep their order and stand before the
    // sections that were there: two cards take positions 0 and 1.
    for (const [position, { card }] of this.__cards.shown.entries()) this.#sections.insertPanel(position, card);
  }

  protected override __showData(data: DPXPageModel): void {
    this.#sections.removeCls("dpx-delivery-loading-data");
    super.__showData(data);
    if (KLOR.getClient().getApplicationParameter("enable-sla-clock")) this.#sections.addSLAClocks(this);
    this.__showInfo({ subTitle: escapeMarkup(this.#name), backText: this.getObjectLabel() });
    // Not awaited, so the data is shown without waiting for the answer.
    void this.__checkConflictStatus();
  }

  protected override __findActions(wizards: WizardInfoModel): Promise<ItemSettings[]> {
    return actionMenu(this, wizards);
  }

  get #name(): string {
    return String(this.getRecord()?.getNameValue() ?? "");
  }

  /** The clock that counts down to the deadlines promised to the customer. */
  createSLAClockView(): Component | undefined {
    // Only the first definition counts. Without one, `className` is undefined and there is no
    // clock.
    const [definition] = KLOR.getClient().getDefinitionsFor("com.tarvonel.client.dpxdelivery.slaclock") ?? [];
    const { "class-name": className } = (definition?.config ?? {}) as { "class-name"?: string };
    if (!className || !this.showSLAForType(this.objectName)) return undefined;
    // The class is known only by its configured name, so creating it can fail. The error is logged
    // and the page goes on without a clock.
    try {
      const clock = KLOR.create<{ createSlaView(): Component | undefined }>(className, {
        rootId: this.getId(),
        object_data: this.dataModel!.getData(),
        objectType: this.objectName,
        user_info: this.pageModel!.getUserInfo(),
        object_settings: this.deliveryEngine.getSettings(),
      });
      return clock.createSlaView();
    } catch (error) {
      const logger = KLOR.getLoggingService().getLogger("DPX-DEL-ENGINE-IMPL");
      logger.error(`Warning : SLA CLOCK NOT SUPPORTED ${error}`);
      return undefined;
    }
  }

  showSLAForType(objectName: string): boolean {
    return [packageName("Service_Order__c"), "Case"].includes(objectName);
  }

  isTroubleShootingEnabled(): boolean {
    // The page model and its header may be missing, and troubleshooting then counts as disabled.
    const { headerLayout } = this.pageModel?.getRawPageMetaData().page.header ?? {};
    return Boolean(packageField(headerLayout, "Enable_Troubleshooting__c"));
  }

  /**
   * Takes the same way as the menu's "Troubleshooting" entry.
   */
  launchTroubleShootingApp(): void {
    this.wizardClicked({ actionType: "TROUBLE_SHOOTING" });
  }

  /** Whether the technician has downloaded the record by hand, so that syncs don't update it. */
  isRecordDownloadedOnDemand(): PromiseLike<boolean> {
    return this.deliveryEngine.isRecordDownloadedOnDemand();
  }

  // Changes that the server has rejected

  async __checkConflictStatus(): Promise<void> {
    const recordId = this.deliveryEngine.getRecordId()!;
    const conflicts = await request(this.deliveryEngine, "DPXDELIVERY.CHECK_IF_CONFLICT", { recordId });
    // The page may have been closed during the request, and a destroyed page has no title to
    // change.
    if (this.isDestroyed) return;
    const isInConflict = conflicts.length > 0;
    // A function, so that the title's items are made only if there is a conflict.
    const title = () => conflictTitle(this.getObjectLabel(), this.#name, () => void this.#resolveConflict());
    this.__showInfo({ centerItem: isInConflict ? title() : undefined });
    // conflicts that are already resolved are sent with the next sync
    if (conflicts.every(({ override_flag }) => override_flag) || !this.__isCurrent) return;
    // Reached only on the current page with at least one conflict that isn't overridden: flags of
    // true and false give the notice, two times true or an empty list don't.
    const text = "Changes to this item cannot be synchronized. Tap the sync error icon to resolve this issue.";
    KLOR.Msg.toast({ text: translatePageWords(text) });
  }

  /**
   * Looks the conflict up anew on each tap, with the application blocked meanwhile. The block is
   * lifted before the check for the current page, so leaving the page doesn't keep it in place. If
   * the conflict is no longer found, the status is checked again, which updates the title.
   */
  async #resolveConflict(): Promise<void> {
    this.blockApplication();
    const conflict = await findConflict(this.getRecord()!.Id);
    this.unblockApplication();
    if (!this.__isCurrent) return;
    if (conflict) openConflict(conflict, { showViewInfo: false });
    else void this.__checkConflictStatus();
  }
}

define("com.tarvonel.client.dpxdelivery.ui.largemodern.homeview.HomeView", "dpx.delivery.homeview", HomeView);
