import type { Event } from "#lib/api";
import { escapeMarkup, KLOR, packageName } from "#lib/utils";
import { assignable } from "#lib/utils/assignable";
import type {
  Navigation,
  RestoreData,
  ViewOptions,
  ViewSettings,
} from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import { confirmCancel } from "#modules/com.tarvonel.client.dpxconsole/src/screens/discard-question";
import { deleteFilesOfUnsaved } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations/files/delete-attachments";
import { MetaData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import type { Draft } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/draft";
import { translatePageWords } from "#toolkit/core/texts";
import type { Item } from "#toolkit/toolkit";
import { pairOf } from "../../engine/values.ts";
import {
  type DPXPageAction,
  type DPXPageDetail,
  type DPXPageMetaModel,
  type DPXPageModel,
  runEvents,
  stillNewIn,
  unsavedInputOf,
} from "../../engine.ts";
import type { LineEditingView, LineSection } from "../hosts.ts";
import type { IssueIndicator, WrongLine } from "./issue-indicator.ts";
import { askToRemove, linesOf, removeLine } from "./remove-line.ts";
import { SavingView } from "./saving-view.ts";
import { takeAnswer } from "./take-answer.ts";

/** The page for editing a record through a process. This class has what all devices share; each has its own layout. */
export abstract class EditPage<Settings extends ViewSettings = ViewSettings>
  extends SavingView<Settings>
  implements LineEditingView
{
  static readonly confirmCancel = confirmCancel;

  /** The page's name in the log. */
  protected readonly __logName: string = "Edit View";

  // Layout

  /** The title bar's text and buttons. */
  protected abstract __getTitleBar(): Navigation;

  protected abstract createSectionContainer(page: DPXPageMetaModel): void;

  createIssueIndicator(xtype = "dpx.delivery.issueindicator"): void {
    this.issueIndicator = this.add<IssueIndicator>({ xtype });
  }

  /** The page's own buttons. One without events isn't meant for this device. */
  protected __createActions(page: DPXPageMetaModel): Item[] {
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

  /** Whether leaving the page can lose unsaved work. */
  protected get _needConfirmCancel(): boolean {
    return !this.pageModel?.isDisplayOnly;
  }

  /** Resolves with "DISCARD" if the page can be left. */
  async confirmCancel(): Promise<unknown> {
    return this._needConfirmCancel ? confirmCancel() : "DISCARD";
  }

  // Opening

  protected override updateOptions({ additionalInfo }: ViewOptions): void {
    this.__additionalInfo = additionalInfo as typeof this.__additionalInfo;
    this.__isCreate = this.__additionalInfo?.launchRecordInViewMode === true;
    this.__enter("loading");
    const backText = translatePageWords("Back");
    this.setViewInfo({ windowTitle: "...", subTitle: "", backText, hideContextMenu: true });
  }

  #listen(): void {
    this.bind(this.deliveryEngine.getEventBus(), "DATA_LOADED", this.onDataUpdated, this);
    this.__followEngine();
    this.__followExplorer();
    this.__followSaves();
    this.__unsaved.follow();
    const files = KLOR.getClient().getServiceInstance("com.tarvonel.client.attachmentnotifications");
    this.bind(files, "ATTACHMENTS_CHANGED", this.#watchFiles, this);
  }

  /** Files added to a new record count as unsaved work, since they are lost with the record. */
  #watchFiles({ data }: Event<{ request: { recordId: string } }>): void {
    const { fileOwnerId, additionalInfo } = this.deliveryEngine;
    const isMade = this.pageModel.makesRecord && !additionalInfo.savedId;
    if (!isMade || data?.request.recordId !== fileOwnerId) return;
    this.dataModel?.noteChange();
    this.__unsaved.check();
  }

  get __draft(): Draft<object> {
    return this.deliveryEngine.draft;
  }

  get __titleOfWork(): string {
    const { processTitle = "" } = this.pageModel.getRawPageMetaData();
    // a new order gets its name from the server
    const customer = pairOf(this.dataModel?.getHeldValue(packageName("Company__c"))).value;
    return `${processTitle} ${this.__recordName || (customer ?? "")}`.trim();
  }

  __takeInput(elsewhere?: Record<string, unknown>): object | undefined {
    const input = unsavedInputOf(this.pageModel, elsewhere);
    return stillNewIn(input) && input;
  }

  /** Empty for a new record. */
  protected get __recordName(): string {
    const nameField = MetaData.getNameField(this.pageModel.getHeaderMetaModel().objectName);
    return String(this.dataModel?.getRelatedValue(nameField) ?? "");
  }

  /** Runs again for each process that is opened in place of this one. */
  override ready(): unknown {
    if (!this.pageModel) this.#listen();
    // if a process can't be opened, the engine uncovers the view, and then loads the previous process again
    if (!this.isApplicationBlocked()) this.blockApplication();
    this.__enter("loading");
    this.__selected = false;
    this.pageModel = this.deliveryEngine.getPageMetaData()!;
    this.setViewInfo({ disableNavMenu: true, hideContextMenu: true, ...this.__getTitleBar() });
    this.removeAll(true);
    this.createIssueIndicator();
    return this.createSectionContainer(this.pageModel);
  }

  onDataUpdated({ data }: Event<DPXPageModel>): void {
    this.dataModel = data;
    for (const event of ["DETAIL_RECORDS_ADDED", "DETAIL_RECORDS_DELETED"]) {
      this.bind(data?.getData(), event, () => this.__unsaved.check());
    }
    this.__unsaved.check(); // input from before a power cut may have been restored
    if (this.__phase === "loading") this.__enter("ready");
  }

  override onShow(): void {
    this.__logger.info(`${this.__logName} showing`);
    this.__selected = false;
    this.deliveryEngine.blockSyncPopUp();
  }

  /**
   * Keeps syncs' messages blocked while the technician is still editing: if a view of the same app is open over the page, or if
   * they are only looking at another record in the middle of unsaved work.
   */
  override onHide(): void {
    this.__logger.info(`${this.__logName} hiding`);
    const isLeft = this.__application.getCurrentView()?.console !== this.console;
    if (isLeft && !this.__unsaved.title) this.deliveryEngine.allowSyncPopUp();
  }

  override restore(response?: RestoreData): void {
    if (response) takeAnswer(response, this, this.pageModel.getHeaderMetaModel());
    this.__unsaved.check();
  }

  // Leaving

  /** Discards unsaved work, if the technician agrees. */
  override async cancel(): Promise<void> {
    if (this.__isSaving || this.__phase === "asking" || (await this.#ask()) !== "DISCARD" || this.isDestroyed) return;
    // if this is a line's process, the page below still needs these options, for example to show its new record after a save
    if (this.deliveryEngine.getNavigationStack().length === 0) this.__additionalInfo = undefined;
    this.__unsaved.forget();
    // a linked page was still loading, and would have uncovered the view
    if (this.__phase === "closed") this.unblockApplication();
    this.__leave();
    this.#giveUpFiles(); // don't leave this to `destroy`: the closed page may stay in memory for a long time
    this.deliveryEngine.closeProcess();
    this.#closeAddedLine();
    await this.__doneCheckNavigationStack();
  }

  async #ask(): Promise<unknown> {
    if (this.__phase === "ready") this.__enter("asking");
    const answer = await this.confirmCancel();
    if (this.__phase === "asking") this.__enter("ready"); // a checklist may be saving by now
    return answer;
  }

  /** Closes the view of a line that was being added, which has opened over the page while the question was on screen. */
  #closeAddedLine(): void {
    const front = this.__application.getCurrentView();
    if (front === this || front?.console !== this.console) return;
    front.done();
    this.deliveryEngine.allowSyncPopUp(); // the page itself isn't coming back on screen
  }

  #giveUpFiles(): void {
    deleteFilesOfUnsaved(this.deliveryEngine?.recordId).catch((reason) => this.__logger.error(reason));
  }

  override __askToGiveUp(): PromiseLike<boolean> | undefined {
    const { title } = this.__unsaved;
    if (!title) return undefined;
    return confirmCancel(title).then((answer) => {
      if (answer === "DISCARD") this.__unsaved.forget();
      return answer === "DISCARD";
    });
  }

  override handleHardwareBack(): boolean {
    void this.cancel();
    return true;
  }

  override destroy(): void {
    this.deliveryEngine.allowSyncPopUp();
    const isKept = this.__unsaved.writeAtOnce();
    if (!isKept && !this.isDestroyed && !this.__isSaving) this.#giveUpFiles();
    super.destroy();
    this.__unsaved.close(); // a field may have noted input while it was being removed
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
    await removeLine(this.deliveryEngine, layoutId, line).catch((reason) => this.__tell(reason));
  }

  /** Shows the section in which something is wrong. */
  errorCorrectionhandler(section: LineSection): void {
    section.scrollIntoView();
  }

  protected __showLine(line: WrongLine): void {
    const lines = this.down<LineSection>(`#Detail_${line.section}`);
    if (!lines) return;
    this.errorCorrectionhandler(lines);
    lines.__openLine(line);
  }

  async customAction(action: DPXPageAction): Promise<void> {
    if (this.__isSaving) return; // a second finger may be faster than the cover over the page
    this.__logger.info("Performing Custom Action");
    this.blockApplication();
    try {
      await runEvents(this.pageModel, action.events);
    } catch (reason) {
      this.__logger.error(reason);
      this.__tell(reason);
    } finally {
      this.onInvokeEventsComplete();
    }
  }

  /** Other modules block the page, run its events, and leave the rest to this. */
  onInvokeEventsComplete(failure?: unknown): void {
    this.unblockApplication();
    if (this.isDestroyed) return;
    if (failure) this.__tell(failure);
    this.__unsaved.check();
  }

  /** Called by other modules. The page itself has already noticed. */
  onDeleteRecordsComplete(): void {}
}

assignable(EditPage, "_needConfirmCancel");
