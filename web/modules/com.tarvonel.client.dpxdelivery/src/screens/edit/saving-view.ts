import { Event, ExtensionRunner, type Responds } from "#lib/api";
import { escapeMarkup, KLOR, withFallback } from "#lib/utils";
import type { ViewSettings } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import { request } from "#modules/com.tarvonel.client.mvc/src/api";
import type {
  LaunchDetails,
  SaveState,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import { noteRecent } from "#modules/com.tarvonel.client.offline.sal.model/src/recentsoperations/note-recent";
import type { Draft } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/draft";
import { translatePageWords, translateWords } from "#toolkit/core/texts";
import { endReadNotice } from "#toolkit/shared/popups/notices";
import { offerAsOptions } from "#toolkit/toolkit";
import type { PageSave } from "../../commands/save-target-record.ts";
import { platform } from "../../engine/platform.ts";
import { type DPXPageMetaModel, type DPXPageModel, isSameLine, type ShownLine } from "../../engine.ts";
import type { SaveParameters } from "../hosts.ts";
import { TransactionView } from "../transaction-view.ts";
import {
  allKinds,
  type Issue,
  type IssueIndicator,
  type ListedIssues,
  type ReportedIssues,
  readMarkup,
  type Ticks,
  type WrongLine,
} from "./issue-indicator.ts";
import { linesOf } from "./remove-line.ts";
import { changedRecordsOf } from "./saved-records.ts";
import { shownLinesOf } from "./section-lines.ts";
import { UnsavedWork } from "./unsaved-work.ts";

type EventType = NonNullable<PageSave["additionalInfo"]["eventType"]>;

/** What is called when a save has been written, or couldn't be. */
export const RESPONDERS = {
  save: "com.tarvonel.client.dpxdelivery.responders.SaveTargetRecordResponder",
  quickSave: "com.tarvonel.client.dpxdelivery.responders.QuickSaveTargetRecordResponder",
};

/** The outcome of a save after which the page is left. */
interface SaveOutcome {
  data: SaveState;
  additionalInfo?: SaveParameters | null;
  error?: string;
}

interface SaveToConfirm {
  request: PageSave;
  responder: Responds<SaveState>;
}

/** A save that was stopped. To get past the warnings, the same request is fired again with a flag. */
interface StoppedSave {
  /** Missing if another module reports issues. */
  request?: {
    original: SaveToConfirm;
    result?: ReportedIssues;
    /** Formulas also report when a page is loaded. */
    eventType?: "onsave" | "onload";
  };
  /** What is wrong, if that is all there is to say. */
  message?: Issue[];
}

/** Where an issue comes from: the fields of a page, its formulas, or its rules. They check a save one after another. */
type Source = "fields" | "formulas" | "rules";

/** A page's state. */
type Phase =
  /** The page isn't there yet, or was left. */
  | "closed"
  /** The page is being built, or waits for its records. */
  | "loading"
  /** The technician works here. */
  | "ready"
  /** The technician is being asked whether to discard unsaved work. */
  | "asking"
  /** From the tap on Save until something stops the save, or the page is left. */
  | "saving";

/** The states in which the page is visible but can't be used. */
const COVERED: Phase[] = ["loading", "saving"];

/** A page that can be saved. Handles everything from the tap on Save until the page is left, or shows why it can't be saved. */
export abstract class SavingView<Settings extends ViewSettings = ViewSettings> extends TransactionView<Settings> {
  /** Missing until the page has its records. */
  dataModel?: DPXPageModel;
  pageModel!: DPXPageMetaModel;
  issueIndicator!: IssueIndicator;
  __additionalInfo?: LaunchDetails & { launchRecordInViewMode?: boolean };
  __isCreate = false;
  protected readonly __logger = KLOR.getLoggingService().getLogger("dpxdelivery.ui.editview");
  protected readonly __unsaved = new UnsavedWork(this);
  /**
   * Which warnings the technician has confirmed, so that nobody has to confirm the same one twice. First come the pages that were
   * left for a linked process, and then the one on screen.
   */
  readonly #ticksByPage: Record<Source, Ticks>[] = [];
  #phase: Phase = "closed";
  /** A save that starts as soon as everything triggered by the last input is done. */
  #waitingSave?: () => void;

  /** Stores unsaved work. */
  abstract readonly __draft: Draft<object>;
  /**
   * The page's title in messages about unsaved work. If it is empty, the page may close without a message, since its work is
   * still there when it is opened again.
   */
  abstract readonly __titleOfWork: string;
  /**
   * The unsaved work to store; nothing if only formulas have changed something. `elsewhere` has the values being typed in a
   * view over the page, by field.
   */
  abstract __takeInput(elsewhere?: Record<string, unknown>): object | undefined;

  protected get __phase(): Phase {
    return this.#phase;
  }

  protected __enter(phase: Phase): void {
    const wasCovered = COVERED.includes(this.#phase);
    const isCovered = COVERED.includes(phase);
    this.#phase = phase;
    if (isCovered && !wasCovered) this.blockApplication();
    if (wasCovered && !isCovered) this.unblockApplication();
  }

  /** After this, the page has no unsaved work that could be lost, whatever is still running. */
  protected __leave(): void {
    this.dataModel = undefined;
    this.#waitingSave = undefined;
    this.__enter("closed");
  }

  /** A waiting save counts too, since it would start while the technician is being asked whether to discard. */
  get __isSaving(): boolean {
    return this.#phase === "saving" || this.#waitingSave !== undefined;
  }

  get #ticks(): Record<Source, Ticks> {
    const { length: depth } = this.deliveryEngine.getNavigationStack();
    this.#ticksByPage[depth] ??= { fields: new Map(), formulas: new Map(), rules: new Map() };
    return this.#ticksByPage[depth];
  }

  /** Other pages override this and the next two members. */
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

  /** The name of the button that leads to the record made here. */
  protected get __placeOfNew(): string {
    return translateWords("Recents");
  }

  /** Listens for everything that can stop a save. */
  protected __followSaves(): void {
    const bus = this.deliveryEngine.getEventBus();
    const follow = (name: string, hear: (stopped: Event<StoppedSave>) => void) => this.bind(bus, name, hear);
    follow("DPXDELIVERY.VALIDATION_ERROR", (stopped) => this.onValidationError(stopped));
    follow("DPXDELIVERY.SAVE_TARGETRECORD_WARNING", (stopped) => this.onValidationError(stopped));
    follow("DPXDELIVERY.ADV_VALIDATION_ERROR", (stopped) => this.onAdvancedValidationError(stopped));
    follow("DPXDELIVERY.FIELD_UPDATE_VALIDATION_ERROR", ({ data }) => this.#stop("formulas", data!));
    // the engine itself tells the technician what is wrong
    this.bind(bus, "DPXDELIVERY.NOTIFY_APP_ERROR", () => this.#endSave());
  }

  save(parameters?: SaveParameters | null): void {
    if (this.#mustWait(() => this.save(parameters))) return;
    this.__logger.info("Performing Save action");
    this.issueIndicator.hide();
    void this.__triggerSaveRecordEvent("save", RESPONDERS.save, parameters);
  }

  /** Saves, and leaves the page open. */
  quickSave(parameters?: SaveParameters | null): void {
    if (this.#mustWait(() => this.quickSave(parameters))) return;
    this.__logger.info("Performing QuickSave action");
    this.issueIndicator.hide();
    void this.__triggerSaveRecordEvent("quick save", RESPONDERS.quickSave, parameters);
  }

  /** While something triggered by the last input is still running, the save has to wait until that is done. */
  #mustWait(save: () => void): boolean {
    if (!this.isApplicationBlocked()) return false;
    if (this.#phase === "ready") {
      this.__draft.writeWaiting();
      this.#waitingSave = save;
    }
    return true;
  }

  override unblockApplication(): void {
    super.unblockApplication();
    if (this.isApplicationBlocked()) return;
    const save = this.#waitingSave;
    this.#waitingSave = undefined;
    save?.();
  }

  /** `responder` is the name of the class that tells this view when the save is done. */
  async __triggerSaveRecordEvent(
    eventType: EventType,
    responder: string,
    given?: SaveParameters | null,
  ): Promise<void> {
    const parameters = given ?? {};
    if (this.#phase === "saving" || !this.dataModel) return;
    this.__draft.writeWaiting(); // the device may go off during the save, which stores no drafts
    this.#beginSave();
    try {
      // a save that is stopped gets no answer, unless the technician confirms the warnings that `#stop` shows
      const state = await request(this.deliveryEngine, this._getSaveRecordEventName(), {
        data: this.dataModel.getData()!,
        sourceRecordId: this.deliveryEngine.getSourceRecordId(),
        metadata: this.pageModel.getRawPageMetaData(),
        deliveryEngine: this.deliveryEngine,
        draft: this.__unsaved,
        additionalInfo: this._getSaveRecordAdditionalInfo(eventType, parameters),
      });
      await KLOR.create<Responds<SaveState>>(responder, this, "", parameters).result(state);
      if (this.deliveryEngine.holdsRecords) this.#endSave(); // otherwise the page is being left, and stays covered
    } catch (reason) {
      this.__logger.error(reason);
      this.#endSave();
      this.__tell(reason);
    }
  }

  #beginSave(): void {
    endReadNotice(); // otherwise "Saved" from the last save could still be visible below the issues of this one
    this.__enter("saving");
  }

  /** Lets the technician use the page again. */
  #endSave(): void {
    if (this.#phase === "saving") this.__enter("ready");
  }

  /** Shows a failure to the technician. */
  protected __tell(reason: unknown): void {
    const text = reason instanceof Error ? reason.message : String(reason);
    this.deliveryEngine.showMessage({ type: "ERROR", text: escapeMarkup(text), buttons: ["OK"] });
  }

  // What stops a save

  onValidationError({ data }: Event<StoppedSave>): void {
    this.#stop("fields", data!);
  }

  onAdvancedValidationError({ data }: Event<StoppedSave>): void {
    this.#stop("rules", data!);
  }

  #stop(source: Source, { request, message: errors }: StoppedSave): void {
    const { original, eventType, result: given } = request ?? {};
    const reported = allKinds(given ?? { errors });
    const result = source === "rules" ? readMarkup(reported) : reported;
    if (eventType !== "onload") this.#endSave();
    if (result.errors.length + result.warnings.length === 0) return;
    // messages of the office's own rules stay out of the log
    if (source === "fields") for (const { message } of result.errors) this.__logger.error(message);
    for (const issue of [...result.errors, ...result.warnings]) {
      const { line } = issue;
      if (line) issue.errorCorrectionhandler = () => this.__showLine(line);
    }
    const listed = { ...result, ticks: this.#ticks[source] };
    this.issueIndicator.setIssues(listed);
    const goOn = original && eventType !== "onload" ? () => this.#goOn(original, source) : undefined;
    if (goOn && result.errors.length === 0 && !this.issueIndicator.hasUnconfirmedIssues()) goOn();
    else this.showIssues(listed, goOn);
  }

  #goOn(original: SaveToConfirm, source: Source): void {
    if (source === "formulas") original.request.formulasConfirmed = true; // the fields have passed before
    this.confirmValidationWarning(original, source === "rules");
  }

  /** Takes the technician to the line that breaks a rule. */
  protected abstract __showLine(line: WrongLine): void;

  /** If there are only warnings, `goOn` saves anyway. */
  showIssues(_issues: ListedIssues, _goOn?: () => void): void {
    this.issueIndicator.showIssues();
  }

  /** Continues the save after the technician has confirmed all warnings, either those of rules or those about fields. */
  confirmValidationWarning({ request, responder }: SaveToConfirm, isBusinessRule: boolean): void {
    this.issueIndicator.hide();
    this.#beginSave();
    request[isBusinessRule ? "confirmed" : "fieldValidatioConfirmed"] = true;
    const event = new Event(this._getSaveRecordEventName(), this, { request, responder });
    this.deliveryEngine.getEventBus().triggerEvent(event);
  }

  // What follows a save

  async onSaveTargetRecordComplete({ data: state, additionalInfo, error }: SaveOutcome): Promise<void> {
    const parameters = additionalInfo ?? {};
    this.__logger.info("Save action completed");
    if (this._needTriggerAddRecentsEvent) this.#addToRecents(state);
    if (!this.#isSaved(error)) return;
    await this.notifyDataChange(state);
    if (this.pageModel.makesRecord && !this.__additionalInfo?.launchRecordInViewMode) this.#tellPlaceOfNew();
    this.deliveryEngine.closeProcess();
    if (parameters.inPlaceNavigation) this.#openLinkedProcess(parameters);
    else await this.__doneCheckNavigationStack();
  }

  async onQuickSaveTargetRecordComplete(state: SaveState): Promise<void> {
    this.__logger.info("Quick Save action completed");
    if (!this.#isSaved(state.error)) return;
    await this.notifyDataChange(state);
    this.#endSave();
  }

  /** Returns whether the save succeeded. After a failure the page stays as it is, and the technician can use it again. */
  #isSaved(error?: string): boolean {
    if (!error) {
      this.__unsaved.forget();
      return true;
    }
    this.#endSave();
    this.__tell(error);
    return false;
  }

  /** Makes other open pages reload the records that were changed here or by the process. */
  async notifyDataChange({ syncUpdateRecords = [] }: Partial<SaveState> = {}): Promise<void> {
    if (!this.dataModel?.getData()) return; // the page has been left, or isn't there yet
    const changedData = changedRecordsOf(this.pageModel, syncUpdateRecords);
    const change = { type: "EDIT", engine: this.deliveryEngine, changedData };
    const isTold = ExtensionRunner.run(this, "com.tarvonel.client.onDataChange", change);
    await withFallback(isTold, (reason) => this.__logger.error(reason)); // the record is saved anyway
  }

  #addToRecents({ data, processType }: SaveState): void {
    const isNew = this.__isCreate || processType === "SOURCE TO TARGET ALL";
    if (data?.Id) noteRecent(data.Id, isNew ? "CREATE" : "EDIT");
  }

  /** Otherwise the technician, who is back on the old record, takes it for the new one. */
  #tellPlaceOfNew(): void {
    const text = translatePageWords('Saved. You will find the new record under "{{place}}".');
    KLOR.Msg.toast({ text: KLOR.string.substitute(text, { place: this.__placeOfNew }) });
  }

  // Leaving for another page

  /** Returns to the process that was left for this one, goes on to the new record, or returns to the previous screen. */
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
      this.__logger.warning(reason); // the technician has been told
      return false;
    }
  }

  /** Opens a process for one of the saved lines in place of this page. */
  #openLinkedProcess({ recordId, processId, store, recordIndex = -1 }: SaveParameters): void {
    // the save has given a copied line its id, but the grid's row doesn't have it
    const row: ShownLine = store?.getAt(recordIndex)?.data ?? {};
    const section = this.pageModel.lineSections.find((each) => shownLinesOf(each)?.store === store);
    const lines = section ? linesOf(this.deliveryEngine, section.layoutId) : [];
    const lineId = recordId ?? lines.find((line) => isSameLine(row, line))?.Id;
    this.#makeRoom();
    this.deliveryEngine.handleInplaceForwardNavigation({ recordId: lineId, processId });
  }

  /** Another page is about to be built here. The view stays covered until that is done. */
  #makeRoom(): void {
    this.blockApplication();
    this.__leave();
    this.#ticksByPage.length = this.deliveryEngine.getNavigationStack().length + 1; // a linked page starts without ticks
    this.removeAll(true);
  }
}

offerAsOptions(SavingView, "pageModel", "dataModel");
