import { Event, ExtensionRunner, type Responds } from "#lib/api";
import { escapeMarkup, KLOR, withFallback } from "#lib/utils";
import type { ViewSettings } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import { request } from "#modules/com.tarvonel.client.mvc/src/api";
import type {
  LaunchDetails,
  SaveState,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import type { Draft } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/draft";
import { offerAsOptions } from "#toolkit/toolkit";
import { endReadNotice } from "#toolkit/touch/popups/notices";
import type { PageSave } from "../../commands/save-target-record.ts";
import { platform } from "../../engine/platform.ts";
import { type DPXPageMetaModel, type DPXPageModel, isSameLine, type ShownLine } from "../../engine.ts";
import type { SaveParameters } from "../hosts.ts";
import { TransactionView } from "../transaction-view.ts";
import { ConfirmedWarnings, type Source } from "./confirmed-warnings.ts";
import { type IssueIndicator, type Issues, readMarkup, type WrongLine } from "./issue-indicator.ts";
import { linesOf } from "./remove-line.ts";
import { changedRecordsOf, recentRecordOf } from "./saved-records.ts";
import { UnsavedWork } from "./unsaved-work.ts";

type EventType = NonNullable<PageSave["additionalInfo"]["eventType"]>;

/** Called when a save has been written, or couldn't be. */
type Finish = (state: SaveState, parameters: SaveParameters) => unknown;

/** A save that something has stopped. The same request, fired again with a flag, passes the warnings. */
interface StoppedSave {
  request: {
    original: { request: PageSave; responder: Responds<SaveState> };
    result?: Issues;
    /** Formulas also report when a page is loaded. */
    eventType?: "onsave" | "onload";
  };
}

/** The events that stop a save, and who fires them. */
const STOPS: Record<string, Source> = {
  "DPXDELIVERY.VALIDATION_ERROR": "fields",
  "DPXDELIVERY.SAVE_TARGETRECORD_WARNING": "fields",
  "DPXDELIVERY.FIELD_UPDATE_VALIDATION_ERROR": "formulas",
  "DPXDELIVERY.ADV_VALIDATION_ERROR": "rules",
};

/** The flags with which a save passes the warnings of each source. */
const FLAGS = { fields: "fieldValidatioConfirmed", formulas: "formulasConfirmed", rules: "confirmed" } as const;

/** What happens on a page: one thing at a time. */
type Phase =
  /** There is no page yet, or it was left. */
  | "closed"
  /** The page is built, and its records are on their way. */
  | "loading"
  /** The technician works here. */
  | "ready"
  /** The technician is asked whether to discard what isn't saved. */
  | "asking"
  /** From the tap on Save until something stops the save, or the page is left. */
  | "saving";

/** The technician sees the page meanwhile, but can't use it. */
const COVERED: Phase[] = ["loading", "saving"];

/** A page that can be saved: from the tap on Save until the page is left, or says why it can't be saved. */
export abstract class SavingView<Settings extends ViewSettings = ViewSettings> extends TransactionView<Settings> {
  /** There once the page has its records. */
  dataModel?: DPXPageModel;
  pageModel!: DPXPageMetaModel;
  issueIndicator!: IssueIndicator;
  __additionalInfo?: LaunchDetails & { launchRecordInViewMode?: boolean };
  __isCreate = false;
  protected readonly logger = KLOR.getLoggingService().getLogger("dpxdelivery.ui.editview");
  protected readonly unsaved = new UnsavedWork(this);
  /** One for each page that was left for a linked process, and the last one for the page on screen. */
  readonly #confirmedByPage: ConfirmedWarnings[] = [];
  #phase: Phase = "closed";
  /** Begins as soon as everything is done that the last input has set off. */
  #waitingSave?: () => void;

  /** Where unsaved work is written down. */
  abstract readonly draft: Draft<object>;
  /** What the technician calls the page. One without a title may be closed without a word: its work waits there. */
  abstract readonly titleOfWork: string;
  /**
   * The work to write down; nothing where only formulas have changed something. `elsewhere` is being typed in a view over the
   * page, by field.
   */
  abstract takeInput(elsewhere?: Record<string, unknown>): object | undefined;

  protected get phase(): Phase {
    return this.#phase;
  }

  protected enter(phase: Phase): void {
    const wasCovered = COVERED.includes(this.#phase);
    const isCovered = COVERED.includes(phase);
    this.#phase = phase;
    if (isCovered && !wasCovered) this.blockApplication();
    if (wasCovered && !isCovered) this.unblockApplication();
  }

  /** From now on nothing can get lost here, whatever is still at work. */
  protected leave(): void {
    this.dataModel = undefined;
    this.#waitingSave = undefined;
    this.enter("closed");
  }

  /** A save that waits counts, too: it would go on under a question whether to discard. */
  get isSaving(): boolean {
    return this.#phase === "saving" || this.#waitingSave !== undefined;
  }

  get #confirmed(): ConfirmedWarnings {
    const { length: depth } = this.deliveryEngine.getNavigationStack();
    this.#confirmedByPage[depth] ??= new ConfirmedWarnings();
    return this.#confirmedByPage[depth];
  }

  /** What differs on other pages. */
  protected _getSaveRecordEventName(): "DPXDELIVERY.SAVE_TARGETRECORD" | "DPXDELIVERY.SAVE_CHECKLISTRECORD" {
    return "DPXDELIVERY.SAVE_TARGETRECORD";
  }

  protected _getSaveRecordAdditionalInfo(
    eventType: EventType,
    { toModelOnly }: SaveParameters,
  ): PageSave["additionalInfo"] {
    const { processId } = this.deliveryEngine;
    return { processId, eventType, toModelOnly, returnWarningsWithErrors: true };
  }

  protected get _needTriggerAddRecentsEvent(): boolean {
    return true;
  }

  /** Hears of everything that stops a save. */
  protected followSaves(): void {
    const bus = this.deliveryEngine.getEventBus();
    for (const [name, source] of Object.entries(STOPS)) {
      this.bind(bus, name, ({ data }: Event<StoppedSave>) => this.#stop(source, data!));
    }
    // the engine tells the technician what is wrong
    this.bind(bus, "DPXDELIVERY.NOTIFY_APP_ERROR", () => this.#endSave());
  }

  save(parameters: SaveParameters = {}): void {
    if (this.#mustWait(() => this.save(parameters))) return;
    this.logger.info("Performing Save action");
    this.issueIndicator.hide();
    void this.__triggerSaveRecordEvent("save", this.onSaveTargetRecordComplete, parameters);
  }

  /** The page stays open. */
  quickSave(parameters: SaveParameters = {}): void {
    if (this.#mustWait(() => this.quickSave(parameters))) return;
    this.logger.info("Performing QuickSave action");
    this.issueIndicator.hide();
    void this.__triggerSaveRecordEvent("quick save", this.onQuickSaveTargetRecordComplete, parameters);
  }

  /** What the last input has set off is still at work: the tap counts as soon as that is done. */
  #mustWait(save: () => void): boolean {
    if (!this.isApplicationBlocked()) return false;
    if (this.#phase === "ready") this.#waitingSave = save;
    return true;
  }

  override unblockApplication(): void {
    super.unblockApplication();
    if (this.isApplicationBlocked()) return;
    const save = this.#waitingSave;
    this.#waitingSave = undefined;
    save?.();
  }

  /** Pages of other modules pass the name of a responder as `finish`. */
  async __triggerSaveRecordEvent(
    eventType: EventType,
    finish: Finish | string,
    parameters: SaveParameters = {},
  ): Promise<void> {
    if (this.#phase === "saving" || !this.dataModel) return;
    this.#beginSave();
    try {
      const state = await request(this.deliveryEngine, this._getSaveRecordEventName(), {
        data: this.dataModel.getData()!,
        sourceRecordId: this.deliveryEngine.getSourceRecordId(),
        metadata: this.pageModel.getRawPageMetaData(),
        deliveryEngine: this.deliveryEngine,
        additionalInfo: this._getSaveRecordAdditionalInfo(eventType, parameters),
      });
      const complete = typeof finish === "string" ? this.#finishOf(finish) : finish;
      await complete.call(this, state, parameters);
    } catch (reason) {
      this.logger.error(reason);
      this.#endSave();
      this.tell(reason);
    }
  }

  /** "com.example.QuickSaveTargetRecordResponder" stands for `onQuickSaveTargetRecordComplete`. */
  #finishOf(responder: string): Finish {
    return Reflect.get(this, `on${responder.replace(/^.*\.|Responder$/g, "")}Complete`) as Finish;
  }

  #beginSave(): void {
    endReadNotice(); // "Saved" of the last one would stand below what stops this one
    this.enter("saving");
  }

  /** The page stays, and can be used again. */
  #endSave(): void {
    if (this.#phase === "saving") this.enter("ready");
  }

  /** A failure that the technician has to know of. */
  protected tell(reason: unknown): void {
    const text = reason instanceof Error ? reason.message : String(reason);
    this.deliveryEngine.showMessage({ type: "ERROR", text: escapeMarkup(text), buttons: ["OK"] });
  }

  // What stops a save

  #stop(source: Source, { request }: StoppedSave): void {
    const { original, eventType } = request;
    const result = request.result && source === "rules" ? readMarkup(request.result) : request.result;
    if (eventType !== "onload") this.#endSave();
    if (!result || result.errors.length + result.warnings.length === 0) return;
    // the log doesn't get what an office's own rules say
    if (source === "fields") for (const { message } of result.errors) this.logger.error(message);
    for (const issue of [...result.errors, ...result.warnings]) {
      const { line } = issue;
      if (line) issue.errorCorrectionhandler = () => this.showLine(line);
    }
    this.#confirmed.keep(this.issueIndicator.getConfirmedWarnings());
    const messages = result.warnings.map(({ message = "" }) => message);
    const confirmed = this.#confirmed.among(source, messages);
    const isConfirmed = messages.every((message) => confirmed.includes(message));
    if (result.errors.length === 0 && isConfirmed && eventType !== "onload") {
      this.confirmValidationWarning(original, source);
      return;
    }
    for (const message of confirmed) this.issueIndicator.confirmWarning(message, true);
    this.issueIndicator.setIssues(result);
    this.#confirmed.list(source);
    const goOn = () => this.confirmValidationWarning(original, source);
    this.showIssues(result, eventType === "onload" ? undefined : goOn);
  }

  /** Leads to the line that breaks a rule. */
  protected abstract showLine(line: WrongLine): void;

  /** Where there are only warnings, `goOn` saves all the same. */
  protected showIssues(_issues: Issues, _goOn?: () => void): void {
    this.issueIndicator.showIssues();
  }

  /** The technician has confirmed all warnings of this source: the same save goes on. */
  protected confirmValidationWarning({ request, responder }: StoppedSave["request"]["original"], source: Source): void {
    this.issueIndicator.hide();
    this.#beginSave();
    request[FLAGS[source]] = true;
    const event = new Event(this._getSaveRecordEventName(), this, { request, responder });
    this.deliveryEngine.getEventBus().triggerEvent(event);
  }

  // What follows a save

  async onSaveTargetRecordComplete(state: SaveState, parameters: SaveParameters = {}): Promise<void> {
    this.logger.info("Save action completed");
    if (this._needTriggerAddRecentsEvent) this.#addToRecents(state);
    if (!this.#isSaved(state)) return;
    await this.notifyDataChange(state);
    this.deliveryEngine.closeProcess();
    if (parameters.inPlaceNavigation) this.#openLinkedProcess(parameters);
    else await this.__doneCheckNavigationStack();
  }

  async onQuickSaveTargetRecordComplete(state: SaveState): Promise<void> {
    this.logger.info("Quick Save action completed");
    if (!this.#isSaved(state)) return;
    await this.notifyDataChange(state);
    this.#endSave();
  }

  /** After a failure the page stays as the technician has left it. */
  #isSaved({ error }: SaveState): boolean {
    if (!error) {
      this.unsaved.forget();
      return true;
    }
    this.#endSave();
    this.tell(error);
    return false;
  }

  /** Has other open pages read again what was changed here, and what the process has changed besides. */
  async notifyDataChange({ syncUpdateRecords = [] }: Partial<SaveState> = {}): Promise<void> {
    if (!this.dataModel?.getData()) return; // the page has been left, or isn't there yet
    const changedData = changedRecordsOf(this.pageModel, syncUpdateRecords);
    const change = { type: "EDIT", engine: this.deliveryEngine, changedData };
    const isTold = ExtensionRunner.run(this, "com.tarvonel.client.onDataChange", change);
    await withFallback(isTold, (reason) => this.logger.error(reason)); // the record is saved all the same
  }

  #addToRecents(state: SaveState): void {
    const request = recentRecordOf(state, this.__isCreate);
    const responder = { result: () => {}, fault: () => {} };
    if (request) this.application.triggerEvent(new Event("RECENTS.ADD_RECENTS", this, { request, responder }));
  }

  // Where the page leads

  /** Goes back to the process that was left for this one, on to the record that was made, or back to the screen before. */
  async __doneCheckNavigationStack(): Promise<void> {
    if (this.isDestroyed) return;
    const engine = this.deliveryEngine;
    if (engine.getNavigationStack().length > 0) {
      this.#makeRoom();
      engine.handleInplaceBackwardNavigation();
      return;
    }
    const { launchRecordInViewMode } = this.__additionalInfo ?? {};
    this.__additionalInfo = undefined;
    if (launchRecordInViewMode && (await this.#showNewRecord())) return;
    this.done();
  }

  async #showNewRecord(): Promise<boolean> {
    try {
      await platform().createNavigation({ recordId: this.deliveryEngine.getRecordId()! });
      return true;
    } catch (reason) {
      this.logger.warning(reason); // the technician has been told
      return false;
    }
  }

  /** Opens a process for one of the saved lines in the place of this page. */
  #openLinkedProcess({ recordId, processId, layoutId = "", store, recordIndex = -1 }: SaveParameters): void {
    // the save has given a copied line its id, which its row in the grid doesn't know
    const row: ShownLine = store?.getAt(recordIndex)?.data ?? {};
    const lineId = recordId ?? linesOf(this.deliveryEngine, layoutId).find((line) => isSameLine(row, line))?.Id;
    this.#makeRoom();
    this.deliveryEngine.handleInplaceForwardNavigation({ recordId: lineId, processId });
  }

  /** Another page is about to be built here. The view stays covered until that is done. */
  #makeRoom(): void {
    this.blockApplication();
    this.leave();
    this.#confirmed.leave(this.issueIndicator.getConfirmedWarnings());
    this.#confirmedByPage.length = this.deliveryEngine.getNavigationStack().length + 1; // what opens next is a new page
    this.removeAll(true);
  }
}

offerAsOptions(SavingView, "pageModel", "dataModel");
