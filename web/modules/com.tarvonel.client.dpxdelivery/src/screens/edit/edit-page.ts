import type { Event } from "#lib/api";
import { escapeMarkup, KLOR } from "#lib/utils";
import type {
  Navigation,
  RestoreData,
  ViewOptions,
  ViewSettings,
} from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import { request } from "#modules/com.tarvonel.client.mvc/src/api";
import { deleteFilesOfUnsaved } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations/files/delete-attachments";
import { MetaData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { translatePageWords } from "#toolkit/core/texts";
import type { Item } from "#toolkit/toolkit";
import {
  type DPXPageAction,
  type DPXPageDetail,
  type DPXPageMetaModel,
  type DPXPageModel,
  stillNewIn,
  type UnsavedInput,
  unsavedInputOf,
} from "../../engine.ts";
import type { LineEditingView, LineSection } from "../hosts.ts";
import { confirmCancel } from "./discard-question.ts";
import type { IssueIndicator, WrongLine } from "./issue-indicator.ts";
import { askToRemove, linesOf, removeLine } from "./remove-line.ts";
import { SavingView } from "./saving-view.ts";
import { takeAnswer } from "./take-answer.ts";
import { hasUnsavedWork, noteUnsavedWork, takeInputFor, tellOfClosedPage, titleOfUnsavedWork } from "./unsaved-work.ts";

/** Processes whose record is not stored before the page is saved. */
const NEW_UNTIL_SAVED = ["STANDALONE CREATE", "SOURCE TO TARGET ALL"];

/** The page on which a record is edited through a process: what it does, however a device arranges it. */
export abstract class EditPage<Settings extends ViewSettings = ViewSettings>
  extends SavingView<Settings>
  implements LineEditingView
{
  static readonly confirmCancel = confirmCancel;

  /** By which the log calls it. */
  protected readonly logName: string = "Edit View";
  #isListening = false;
  /** Covers the page until its records are there. */
  #isLoading = false;
  /** The question whether to discard is open. */
  #isAsking = false;
  /** Nothing comes up by itself meanwhile. */
  #isEditing = false;
  #elsewhere?: Record<string, unknown>;

  // How it is arranged

  /** What the title bar says and offers. */
  protected abstract getTitleBar(): Navigation;

  protected abstract createSectionContainer(page: DPXPageMetaModel): void;

  protected createIssueIndicator(xtype = "dpx.delivery.issueindicator"): void {
    this.issueIndicator = this.add<IssueIndicator>({ xtype });
  }

  /** What the page offers beside its fields. A button without events is none for this device. */
  protected createActions(page: DPXPageMetaModel): Item[] {
    if (page.isDisplayOnly) return [];
    const actions = (page.getHeaderMetaModel().getChildNode("actions") ?? []) as DPXPageAction[];
    return actions.flatMap((action, position) =>
      action.events.length === 0
        ? []
        : {
            xtype: "klor.button",
            itemId: `actionButton_${position}`,
            text: escapeMarkup(action.title),
            handler: () => void this.customAction(action),
          },
    );
  }

  /** Whether unsaved work may get lost by leaving. */
  protected get _needConfirmCancel(): boolean {
    return !this.pageModel?.isDisplayOnly;
  }

  /** The answer "DISCARD" leaves the page; with any other it stays. */
  protected async confirmCancel(): Promise<unknown> {
    return this._needConfirmCancel ? confirmCancel() : "DISCARD";
  }

  // Opening

  protected override updateOptions({ additionalInfo }: ViewOptions): void {
    this.__additionalInfo = additionalInfo as typeof this.__additionalInfo;
    this.__isCreate = this.__additionalInfo?.launchRecordInViewMode === true;
    this.#coverUntilLoaded();
    const backText = translatePageWords("Back");
    this.setViewInfo({ windowTitle: "...", subTitle: "", backText, hideContextMenu: true });
  }

  /** The engine has no bus before it has loaded the first process. */
  #listen(): void {
    if (this.#isListening) return;
    this.#isListening = true;
    this.bind(this.deliveryEngine.getEventBus(), "DATA_LOADED", this.onDataUpdated, this);
    this.followEngine();
    this.followSaves();
    takeInputFor(this.deliveryEngine, this);
    const files = KLOR.getClient().getServiceInstance("com.tarvonel.client.attachmentnotifications");
    this.bind(files, "ATTACHMENTS_CHANGED", this.#watchFiles, this);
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
    else this.forgetInput();
  }

  /** Files of a record that is still being made get lost with it. */
  #watchFiles({ data }: Event<{ request: { recordId: string } }>): void {
    const { fileOwnerId, additionalInfo } = this.deliveryEngine;
    const isMade = NEW_UNTIL_SAVED.includes(this.pageModel.getProcessType()) && !additionalInfo.savedId;
    if (!isMade || data?.request.recordId !== fileOwnerId) return;
    this.dataModel?.noteChange();
    this.watchInput();
  }

  /** From now on something can get lost here, and is written down. `elsewhere` stands in a view over the page, by field. */
  noteInput(elsewhere?: Record<string, unknown>): void {
    if (this.isDestroyed || !this.dataModel || this.pageModel.isDisplayOnly) return;
    const { processTitle = "" } = this.pageModel.getRawPageMetaData();
    noteUnsavedWork(this, `${processTitle} ${this.recordName}`.trim());
    this.#elsewhere = elsewhere;
    this.deliveryEngine.draft.write(() => this.#takeInput());
  }

  #takeInput(): UnsavedInput | undefined {
    if (this.isDestroyed || this.isSaving || !this.dataModel) return undefined;
    this.deliveryEngine.saveToModel(false);
    const input = unsavedInputOf(this.pageModel, this.#elsewhere);
    if (stillNewIn(input)) return input;
    this.deliveryEngine.draft.forget(); // only formulas have found something else: nothing of the technician's gets lost
    return undefined;
  }

  protected override forgetInput(): void {
    if (!hasUnsavedWork(this)) return;
    super.forgetInput();
    this.deliveryEngine.draft.forget();
  }

  /** Empty for a new record. */
  protected get recordName(): string {
    const nameField = MetaData.getNameField(this.pageModel.getHeaderMetaModel().objectName);
    return String(this.dataModel?.getRelatedValue(nameField) ?? "");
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
    this.setViewInfo({ disableNavMenu: true, hideContextMenu: true, ...this.getTitleBar() });
    this.removeAll(true);
    this.createIssueIndicator();
    return this.createSectionContainer(this.pageModel);
  }

  onDataUpdated({ data }: Event<DPXPageModel>): void {
    this.dataModel = data;
    for (const event of ["DETAIL_RECORDS_ADDED", "DETAIL_RECORDS_DELETED"]) {
      this.bind(data?.getData(), event, () => this.watchInput());
    }
    this.watchInput(); // what was typed before a power cut has come back
    if (!this.#isLoading) return;
    this.#isLoading = false;
    this.unblockApplication();
  }

  override onShow(): void {
    this.logger.info(`${this.logName} showing`);
    this.__selected = false;
    this.#isEditing = true;
    this.deliveryEngine.blockSyncPopUp();
  }

  /** What opens over the page in the same app belongs to its work, and a record that is only looked up must not end it. */
  override onHide(): void {
    this.logger.info(`${this.logName} hiding`);
    if (this.application.getCurrentView()?.console !== this.console && !hasUnsavedWork(this)) this.#endEditing();
  }

  #endEditing(): void {
    if (!this.#isEditing) return;
    this.#isEditing = false;
    this.deliveryEngine.allowSyncPopUp();
  }

  override restore(response?: RestoreData): void {
    if (response) takeAnswer(response, this.pageModel.getHeaderMetaModel());
    this.watchInput();
  }

  // Leaving

  /** Gives up what hasn't been saved, if the technician agrees. */
  override async cancel(): Promise<void> {
    if (this.isSaving || this.#isAsking) return;
    this.#isAsking = true;
    const answer = await this.confirmCancel();
    this.#isAsking = false;
    if (answer !== "DISCARD" || this.isDestroyed) return;
    // from a line's process it goes back to a page that may still have made a new record
    if (this.deliveryEngine.getNavigationStack().length === 0) this.__additionalInfo = undefined;
    this.forgetInput();
    this.dataModel = undefined; // an action that is still at work changes nothing that could get lost
    this.#giveUpFiles(); // a page that was left may stay in memory for long
    this.deliveryEngine.closeProcess();
    this.#closeAddedLine();
    await this.__doneCheckNavigationStack();
  }

  /** A line that was being added has opened over the page, and under the question. */
  #closeAddedLine(): void {
    const front = this.application.getCurrentView();
    if (front === this || front?.console !== this.console) return;
    front.done();
    this.#endEditing(); // the page doesn't come on screen again
  }

  #giveUpFiles(): void {
    deleteFilesOfUnsaved(this.deliveryEngine?.recordId).catch((reason) => this.logger.error(reason));
  }

  override askToGiveUp(): PromiseLike<boolean> | undefined {
    if (!hasUnsavedWork(this)) return undefined;
    return confirmCancel(titleOfUnsavedWork(this)).then((answer) => {
      if (answer === "DISCARD") this.forgetInput();
      return answer === "DISCARD";
    });
  }

  override handleHardwareBack(): boolean {
    void this.cancel();
    return true;
  }

  override destroy(): void {
    this.#endEditing();
    const input = hasUnsavedWork(this) ? this.#takeInput() : undefined;
    if (input) this.deliveryEngine.draft.writeAtOnce(input);
    else if (!this.isDestroyed && !this.isSaving) this.#giveUpFiles();
    super.destroy();
    tellOfClosedPage(this); // what leaves the screen with it may still have noted input
  }

  // Lines and actions

  addNew(section: LineSection, sectionModel: DPXPageDetail): void {
    if (this.__selected) return;
    this.__selected = true;
    void sectionModel.addNew(section);
  }

  async deleteRecord(layoutId: string, rowIndex: number): Promise<void> {
    const line = linesOf(this.deliveryEngine, layoutId)[rowIndex];
    if (!(await askToRemove()) || !line || this.isDestroyed) return;
    await removeLine(this.deliveryEngine, layoutId, line).catch((reason) => this.tell(reason));
  }

  /** Shows the lines that something is wrong with. */
  errorCorrectionhandler(section: LineSection): void {
    section.scrollIntoView();
  }

  protected showLine(line: WrongLine): void {
    const lines = this.down<LineSection>(`#Detail_${line.section}`);
    if (!lines) return;
    this.errorCorrectionhandler(lines);
    lines.openLine(line);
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
