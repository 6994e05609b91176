import type { Event } from "#lib/api";
import { escapeMarkup, KLOR } from "#lib/utils";
import type { RestoreData, ViewOptions, ViewSettings } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import type {
  ChosenRecord,
  DPXPageAction,
  DPXPageDetail,
  DPXPageMetaModel,
  DPXPageModel,
  Pair,
} from "#modules/com.tarvonel.client.dpxdelivery/src/engine";
import type { LineEditingView, LineSection } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/hosts";
import { translate } from "#modules/com.tarvonel.client.dpxdelivery/src/translate";
import { request } from "#modules/com.tarvonel.client.mvc/src/api";
import { MetaData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import type { KLORNavContainer } from "#modules/com.tarvonel.client.ui.components.modern/src/navigation";
import { define, type Item } from "#toolkit/toolkit";
import { takeDialogAnswer } from "./dialog-answers.ts";
import { confirmCancel } from "./discard-question.ts";
import { linesOf, removeLine } from "./remove-line.ts";
import { SavingView } from "./saving-view.ts";
import { forgetUnsavedWork, loseUnsavedWork, noteUnsavedWork } from "./unsaved-work.ts";

/** Processes that make records: a save that stays on the page would make them again. */
const MAKING = ["STANDALONE CREATE", "SOURCE TO TARGET ALL", "SOURCE TO TARGET CHILD"];

/** The page on which a record is edited through a process. Pages for other kinds of work derive from it. */
export class EditView<Settings extends ViewSettings = ViewSettings>
  extends SavingView<Settings>
  implements LineEditingView
{
  static readonly confirmCancel = confirmCancel;

  __deliverySections!: KLORNavContainer;
  #isListening = false;
  /** Covers the page until its records are there. */
  #isLoading = false;
  /** The question whether to discard is open. */
  #isAsking = false;

  // What differs on other pages

  protected _getLeftButtonText(): string {
    return translate("TAG0034", "Cancel");
  }

  /** A record that is being edited on another page is only shown here. */
  protected getRightButton(): Item | undefined {
    if (this.pageModel.isDisplayOnly) return undefined;
    return {
      xtype: "klor.button",
      itemId: "saveButton",
      cls: "x-main-button",
      text: translate("TAG0078", "Save"),
      handler: () => this.save(),
    };
  }

  protected createIssueIndicator(): void {
    this.issueIndicator = this.add(KLOR.create("dpx.delivery.issueindicator"));
  }

  protected createSectionContainer(page: DPXPageMetaModel): void {
    const isLaptop = String(KLOR.getClient().getApplicationParameter("client-type")).toLowerCase() === "laptop";
    this.__deliverySections = this.add<KLORNavContainer>({
      xtype: "dpx.delivery.sections",
      itemId: "deliverySections",
      flex: 1,
      contentScrollable: isLaptop ? "both" : "vertical",
      readOnly: page.isDisplayOnly,
      view: this,
      deliveryEngine: this.deliveryEngine,
      model: page,
    });
    const items = this.#actions(page);
    const toolbar = { xtype: "klor.toolbar", docked: "top", cls: "dpx-edit-toolbar", items } as const;
    if (items.length > 1) this.__deliverySections.getContentPanel().add(toolbar);
  }

  /** Whether unsaved work may get lost by leaving. */
  protected get _needConfirmCancel(): boolean {
    return !this.pageModel?.isDisplayOnly;
  }

  /** The answer "DISCARD" leaves the page; with any other it stays. */
  protected async askToLeave(): Promise<unknown> {
    return this._needConfirmCancel ? confirmCancel() : "DISCARD";
  }

  // Opening

  protected override updateOptions({ additionalInfo }: ViewOptions): void {
    this.__additionalInfo = additionalInfo as typeof this.__additionalInfo;
    this.__isCreate = this.__additionalInfo?.launchRecordInViewMode === true;
    this.#coverUntilLoaded();
    const backText = translate("TODO", "Back");
    this.setViewInfo({ windowTitle: "...", subTitle: "", backText, hideContextMenu: true });
  }

  /** The engine has no bus before it has loaded the first process. */
  #listen(): void {
    if (this.#isListening) return;
    this.#isListening = true;
    this.bind(this.deliveryEngine.getEventBus(), "DATA_LOADED", this.onDataUpdated, this);
    this.followEngine();
    this.followSaves();
    // lists and dialogs give the keyboard back when something has been chosen there
    for (const event of ["change", "focusin"]) {
      this.element.addEventListener(event, () => this.watchInput(), { signal: this.lifetime });
    }
    this.element.addEventListener("input", () => this.noteInput(), { signal: this.lifetime });
    this.on("klor-unmasked", () => this.watchInput());
  }

  /** Sees to it that the technician doesn't lose input without knowing. */
  protected watchInput(): void {
    if (this.dataModel?.hasUnsavedInput()) this.noteInput();
    else forgetUnsavedWork(this);
  }

  /** From now on something can get lost here. */
  noteInput(): void {
    if (!this.dataModel || this.pageModel.isDisplayOnly) return;
    const { processTitle = "" } = this.pageModel.getRawPageMetaData();
    noteUnsavedWork(this, `${processTitle} ${this.#recordName}`.trim());
  }

  /** Empty for a new record. */
  get #recordName(): string {
    const nameField = MetaData.getNameField(this.pageModel.getHeaderMetaModel().objectName);
    return String(this.dataModel?.getHeldValue(nameField) ?? "");
  }

  #coverUntilLoaded(): void {
    if (this.#isLoading) return;
    this.#isLoading = true;
    this.blockApplication();
  }

  /** Also for each process that is opened in the place of this one. */
  override ready(): unknown {
    this.#listen();
    // the engine lifts a cover when a process can't be opened, and then comes back to the one before
    if (!this.isApplicationBlocked()) this.blockApplication();
    this.#coverUntilLoaded();
    this.__selected = false;
    this.pageModel = this.deliveryEngine.getPageMetaData()!;
    this.setViewInfo({
      windowTitle: escapeMarkup(this.pageModel.getRawPageMetaData().processTitle ?? ""),
      subTitle: "",
      backText: null,
      leftHeader: this.getLeftButton(),
      rightHeader: this.getRightButton(),
      disableNavMenu: true,
      hideBackButton: true,
      hideContextMenu: true,
    });
    this.removeAll(true);
    this.createIssueIndicator();
    return this.createSectionContainer(this.pageModel);
  }

  /** The way back; from a line's process it leads to the page of the record. */
  protected getLeftButton(): Item {
    const parent = this.deliveryEngine.getNavigationStack().at(-1)?.dpxProcessTitle;
    return {
      xtype: "klor.button",
      itemId: "cancelButton",
      text: parent ? escapeMarkup(parent) : this._getLeftButtonText(),
      iconCls: parent ? "icon-chevron-left klor-back-button" : undefined,
      handler: () => void this.cancel(),
    };
  }

  /** What the page offers beside its fields. A button without events is none for this device. */
  #actions(page: DPXPageMetaModel): Item[] {
    if (page.isDisplayOnly) return [];
    const header = page.getHeaderMetaModel();
    const actions = (header.getChildNode("actions") ?? []) as DPXPageAction[];
    const buttons = actions.flatMap((action, position) =>
      action.events.length === 0
        ? []
        : {
            xtype: "klor.button",
            itemId: `actionButton_${position}`,
            text: escapeMarkup(action.title),
            handler: () => void this.customAction(action),
          },
    );
    const quickSave = {
      xtype: "klor.button",
      itemId: "quickSaveButton",
      iconCls: "icon-save",
      text: translate("TAG050", "Quick Save"),
      handler: () => this.quickSave(),
    };
    const canSaveQuickly = !header.hideQuickSave && !MAKING.includes(page.getProcessType());
    return [...buttons, { xtype: "klor.spacer" }, ...(canSaveQuickly ? [quickSave] : [])];
  }

  onDataUpdated({ data }: Event<DPXPageModel>): void {
    this.dataModel = data;
    for (const event of ["DETAIL_RECORDS_ADDED", "DETAIL_RECORDS_DELETED"]) {
      this.bind(data?.getData(), event, () => this.watchInput());
    }
    this.setViewInfo({ subTitle: escapeMarkup(this.#recordName) });
    if (!this.#isLoading) return;
    this.#isLoading = false;
    this.unblockApplication();
  }

  override onShow(): void {
    this.logger.info("Edit View showing");
    this.__selected = false;
    this.deliveryEngine.blockSyncPopUp();
  }

  override onHide(): void {
    this.logger.info("Edit View hiding");
    this.deliveryEngine.allowSyncPopUp();
  }

  override restore(response?: RestoreData): void {
    if (response) takeDialogAnswer(response, this.pageModel.getHeaderMetaModel(), this.currentLookupField);
  }

  // Leaving

  /** Gives up what hasn't been saved, if the technician agrees. */
  async cancel(): Promise<void> {
    if (this.isSaving || this.#isAsking) return;
    this.#isAsking = true;
    const answer = await this.askToLeave();
    this.#isAsking = false;
    if (answer !== "DISCARD" || this.isDestroyed) return;
    this.__additionalInfo = undefined;
    forgetUnsavedWork(this);
    this.deliveryEngine.closeProcess();
    await this.__doneCheckNavigationStack();
  }

  override handleHardwareBack(): boolean {
    void this.cancel();
    return true;
  }

  override destroy(): void {
    loseUnsavedWork(this);
    super.destroy();
  }

  // Lines and actions

  addNew(section: LineSection, sectionModel: DPXPageDetail): void {
    if (this.__selected) return;
    this.__selected = true;
    const { multiAddSearchField } = sectionModel;
    if (!multiAddSearchField) return void sectionModel.addNew(section);
    this.showViewInDialog({
      view: "multilookup",
      options: {
        currentLookupField: sectionModel.getFieldInfo(multiAddSearchField),
        addSingleLineHandlerCallback: () => void sectionModel.addNew(section),
        addMultpleNewHandlerCallback: (selection: Pair[], records: ChosenRecord[]) =>
          void sectionModel.addMultipleNew(section, selection, records),
      },
    });
  }

  async deleteRecord(layoutId: string, rowIndex: number): Promise<void> {
    const line = linesOf(this.deliveryEngine, layoutId)[rowIndex];
    const isAgreed = await KLOR.Msg.confirm({
      title: translate("TAG0071", "Remove"),
      text: translate(
        "TODO",
        "Are you sure you want to delete this record? (Save still needed to commit these changes)",
      ),
    });
    if (isAgreed !== "YES" || !line || this.isDestroyed) return;
    await removeLine(this.deliveryEngine, layoutId, line).catch((reason) => this.tell(reason));
  }

  /** Shows the lines that something is wrong with. */
  errorCorrectionhandler(section: LineSection): void {
    this.__deliverySections.scrollToItem(section);
  }

  async customAction(action: DPXPageAction): Promise<void> {
    this.logger.info("Performing Custom Action");
    const { deliveryEngine, pageModel } = this;
    const { processId, nextStepId } = deliveryEngine;
    this.blockApplication();
    try {
      await request(deliveryEngine, "DPXDELIVERY.INVOKE_EVENTS", {
        events: action.events,
        data: pageModel.getDataModel().getData()!,
        metadata: pageModel.getRawPageMetaData(),
        deliveryEngine,
        additionalInfo: { processId, nextStepId },
      });
    } catch (reason) {
      this.logger.error(reason);
      this.tell(reason);
    } finally {
      this.unblockApplication();
      if (!this.isDestroyed) this.watchInput();
    }
  }
}

define("com.tarvonel.client.dpxdelivery.ui.largemodern.editview.EditView", "dpx.delivery.editview", EditView);
