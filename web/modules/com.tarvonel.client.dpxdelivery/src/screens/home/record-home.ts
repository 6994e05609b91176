import type { Event } from "#lib/api";
import { KLOR } from "#lib/utils";
import {
  DeliveryEngineImpl as WizardEngine,
  type WizardInfoModel,
} from "#modules/com.tarvonel.client.dpwdelivery/src/engine";
import {
  announceRefresh,
  type Navigation,
  syncManager,
  type ViewOptions,
} from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import { OfflineRecord } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import type { RecordData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/writing/column-values";
import { translatePageWords } from "#toolkit/core/texts";
import { type ItemSettings, offerAsOptions, viewport } from "#toolkit/toolkit";
import type { DPXPageMetaModel, DPXPageModel } from "../../engine.ts";
import { isTreeOpen } from "../gearlens/gearlens.ts";
import { TransactionView } from "../transaction-view.ts";
import type { SummaryCards } from "./summary-cards.ts";
import type { MenuAction, WizardSteps } from "./wizard-steps.ts";

export type ShownRecord = OfflineRecord & { Id: string };

/** The page that shows a record, and a menu with everything that can be done with it. While it is open, it stays up to date. */
export abstract class RecordHome extends TransactionView {
  pageModel?: DPXPageMetaModel;
  dataModel?: DPXPageModel;
  readonly dpw = new WizardEngine();
  /** The actions of the menu. */
  abstract readonly __steps: WizardSteps;
  /** The cards that other modules add to the page. */
  protected __cards?: SummaryCards;
  #isOutdated = false;
  /** The page is covered until its data are there. */
  #isAwaited = false;
  /** The title and menu that are on screen. */
  readonly #shown: Navigation = {};

  /** Builds the page without its data, which are still loading. */
  protected abstract __createFrame(): void;

  protected override updateOptions(_options: ViewOptions): void {
    this.setViewInfo({
      windowTitle: "...",
      subTitle: "",
      backText: translatePageWords("Back"),
      disableActionMenu: true,
    });
    this.__createFrame();
  }

  /** Runs again for each process that is opened in place of this one. */
  override ready(): void {
    if (this.pageModel) {
      this.removeAll(true);
      this.__createFrame();
    } else {
      this.#listen();
    }
    if (!this.#isAwaited) this.blockApplication();
    this.#isAwaited = true;
    this.pageModel = this.deliveryEngine.getPageMetaData();
    if (!this.pageModel) return;
    this.pageModel.isDisplayOnly = true; // also if it was opened for editing: others may edit the record meanwhile
    if (this.pageModel.getDataModel().getData()) this.reload(); // they were announced to a page below this one
  }

  #listen(): void {
    this.bind(this.deliveryEngine.getEventBus(), "DATA_LOADED", this.onDataUpdated, this);
    this.__followEngine();
    this.__followExplorer();
    this.bind(syncManager(), "SYNC_STOPPED", this.#onSyncStopped, this);
    const states = KLOR.getClient().getServiceInstance("com.tarvonel.client.statemanager");
    this.bind(states, "STATE_CHANGE", this.#catchUp, this);
    this.bind(this.dpw.getEventBus(), "DATA_LOADED", this.dpwDataLoaded, this);
  }

  onDataUpdated({ data }: Event<DPXPageModel>): void {
    this.dataModel = data;
    this.__showData(data!);
    if (this.#isAwaited) this.unblockApplication();
    this.#isAwaited = false;
  }

  protected __showData(data: DPXPageModel): void {
    this.__cards?.update(data);
    void this.#findWizards();
  }

  /** The page's record, as it was last read. A code snippet leaves plain values. */
  getRecord(): ShownRecord | undefined {
    const values = this.dataModel?.getData()?.getRawValues();
    return values && (OfflineRecord.of(values as RecordData) as ShownRecord);
  }

  get objectName(): string {
    return this.pageModel?.getHeaderMetaModel().objectName ?? "";
  }

  getObjectLabel(): string {
    return this.pageModel?.getObjectLabel(this.objectName) ?? "";
  }

  // When the record may have changed

  #onSyncStopped({ data }: Event<{ syncType?: string }>): void {
    if (!syncManager().isDataSync(data?.syncType)) return;
    this.#isOutdated = true;
    this.#catchUp();
  }

  /** Reloads the record. If it isn't on screen, this waits until the technician returns to it. */
  #catchUp(): void {
    const isInFront = () => this.__application.getCurrentConsoleApp() === this.console;
    if (!this.#isOutdated || !isInFront()) return;
    this.reload();
    announceRefresh(translatePageWords("Refreshing view"), () => isInFront() && !isTreeOpen());
  }

  reload(): void {
    this.#isOutdated = false;
    this.deliveryEngine.notifyDataChange({ recordId: this.deliveryEngine.getRecordId() });
  }

  // What can be done

  async #findWizards(): Promise<void> {
    await this.dpw.initAsync({ context: this, getRecord: this.getRecord, handler: () => undefined });
    void this.dpw.update(this.getRecord()?.Id, this.objectName);
  }

  /** The entries of the menu. */
  protected abstract __findActions(wizards: WizardInfoModel): ItemSettings[] | Promise<ItemSettings[]>;

  async dpwDataLoaded({ data }: Event<WizardInfoModel>): Promise<void> {
    const menuItems = await this.__findActions(data!);
    if (!this.isDestroyed) this.__showInfo({ disableActionMenu: false, menuItems, nameMenuItems: "wizards" });
  }

  /** Runs an entry of the menu. */
  wizardClicked(action: MenuAction): void {
    this.__steps.run(action);
  }

  /**
   * Changes the title and menu, but nothing under the technician's finger: an open menu is only updated after it closes, and if
   * nothing has changed, nothing is redrawn.
   */
  __showInfo(info: Navigation): void {
    const menu = viewport().getMenu("right");
    if (menu && !menu.isHidden()) {
      menu.on("hide", () => this.isDestroyed || this.__showInfo(info), undefined, { single: true });
      return;
    }
    const isNew = Object.entries(info).some(([name, value]) => this.#shown[name as keyof Navigation] !== value);
    Object.assign(this.#shown, info);
    if (isNew) this.setViewInfo(info);
  }
}

offerAsOptions(RecordHome, "pageModel", "dataModel", "dpw");
