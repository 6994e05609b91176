import { Event, News } from "#lib/api";
import { DatetimeUtil } from "#lib/datetimeutils";
import { escapeMarkup, KLOR, type Outcome } from "#lib/utils";
import { unwrap } from "#modules/com.tarvonel.client.data/src/impl";
import { type Callback, declareEventBus, type EngineOptions } from "#modules/com.tarvonel.client.dpxconsole/src/api";
import type { MessageOptions } from "#modules/com.tarvonel.client.dpxconsole/src/impl/messages";
import { request } from "#modules/com.tarvonel.client.mvc/src/api";
import type { LaunchDetails } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import {
  originsOf,
  resumeOrigins,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations/saving/origins";
import type { DPXDeliveryData, TransactionRecord } from "#modules/com.tarvonel.client.offline.sal.model/src/impl";
import { MetaData, type OfflineRecord, type Process } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { isShared } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/explorer-copies";
import { currentIdOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import { officeMistake } from "#toolkit/core/office-mistakes";
import { translatePage, translatePageWords } from "#toolkit/core/texts";
import { runEvents } from "./events.ts";
import { type ExtensionDefinition, extensionsFor } from "./extensions.ts";
import type { Resolution } from "./fields/binding.ts";
import { noticesOfOldInput, textOfUnsavedInput } from "./input-notices.ts";
import { type LoadOptions, loadOptionsFrom, type Target } from "./launch-options.ts";
import { loadPage } from "./load-page.ts";
import { chooseDraft, pageDraft, readInput, storedDrafts } from "./page-draft.ts";
import type { DPXPageMetaModel } from "./page-meta-model.ts";
import type { DPXPageModel, ReadResult } from "./page-model.ts";
import { isFailure, objectNamesOf, PageReader } from "./page-reader.ts";
import { inSectionsOf, resumeInput } from "./resume-input.ts";
import { Settings } from "./settings.ts";
import { TellingEngine } from "./telling-engine.ts";
import type { UnsavedInput } from "./unsaved-input.ts";
import { type Wait, waitUnlessReplaced } from "./wait.ts";

/** A process that the technician left to open one of its lines. */
export interface LeftProcess extends Target {
  dpxProcessTitle?: string;
}

export interface DataChange {
  type: "EDIT";
  /** The engine whose page was saved. */
  engine: DeliveryEngineImpl;
  changedData?: { Id?: string }[];
}

export type ViewProcess = Process & { isCurrentView?: boolean };

/**
 * Until the page of a new process is there, or if it can't be shown, the engine is "loading" and leaves the previous page as it
 * is. Once "closed", it no longer holds the page's records.
 */
type Phase = "loading" | "open" | "closed" | "destroyed";

let nextRootContainerId = 0;

const DPXDeliveryEngineEventBus = declareEventBus("com.tarvonel.client.dpxdelivery.impl", "DPXDeliveryEngineEventBus");

/** Runs one configured process on one record at a time: loads the page, holds its data, and moves on to other processes. */
export class DeliveryEngineImpl extends TellingEngine {
  /** All engines that are open. A save in one may change what others show. */
  static readonly engines: DeliveryEngineImpl[] = [];

  protected override readonly viewName = "DPXDELIVERY.VIEW";
  protected override readonly busClass = DPXDeliveryEngineEventBus;

  /** The record that is shown: a new one gets its id with the page's data. */
  recordId?: string;
  record?: OfflineRecord | null;
  processId?: string;
  nextStepId?: string;
  returnUrl?: string;
  additionalInfo: LaunchDetails = {};
  onEngineReady?: Callback;
  onEngineRendered?: Callback;
  onLoadFailed?: Callback;

  /** The page's unsaved changes. */
  draft = pageDraft({});

  readonly #navigationStack: LeftProcess[] = [];
  #phase: Phase = "closed";
  /** Aborted by each new phase and each reload of the page's records, so that late results of earlier work aren't shown. */
  #work = new AbortController();
  /** Reads the records of the page that is shown. */
  #reader?: PageReader;
  #settings = new Settings();
  #sourceRecordId?: string;
  #rootContainerId = "";
  #userTrunk = "";
  /** The ids of records in conflict that the technician has already been warned about. */
  readonly #conflicts = new Set<string | undefined>();

  static addEngine(engine: DeliveryEngineImpl): void {
    DeliveryEngineImpl.engines.push(engine);
  }

  static removeEngine(engine: DeliveryEngineImpl): void {
    const index = DeliveryEngineImpl.engines.indexOf(engine);
    if (index >= 0) DeliveryEngineImpl.engines.splice(index, 1);
  }

  constructor() {
    super();
    const [am, pm] = [translatePage("TAG094"), translatePage("TAG095")];
    if (am && pm) DatetimeUtil.setAmPmText(am, pm);
    const theme = KLOR.getClient().getServiceInstance("com.tarvonel.client.themeservice")?.getCurrentTheme();
    if (theme === "LIGHTNING") {
      KLOR.getClient().addApplicationParameter("klor-dpx-section-label-align", "top");
      KLOR.getClient().addApplicationParameter("klor-dpx-section-label-style", "font-weight:normal");
    }
    this.application?.setApplicationStateHandler(this);
    this.application?.setApplicationErrorHandler(this);
    this.#syncs?.bind("SYNC_STOPPED", this.#noteSync, this);
    DeliveryEngineImpl.addEngine(this);
  }

  override destroy(): void {
    if (this.#phase === "destroyed") return;
    if (this.#phase !== "closed") this.closeProcess();
    this.#enter("destroyed");
    this.#leavePage();
    this.#syncs?.unbindContext(this);
    DeliveryEngineImpl.removeEngine(this);
    // the latest engine that is still open handles states and errors for the console from now on
    const successor = DeliveryEngineImpl.engines.at(-1) ?? null;
    if (this.application?.getApplicationStateHandler() === this) this.application.setApplicationStateHandler(successor);
    if (this.application?.getApplicationErrorHandler() === this) this.application.setApplicationErrorHandler(successor);
  }

  // Loading a page

  override run(options: EngineOptions = {}): void {
    this.logger.debug("Finally running delivery engine!!!");
    this.options = options;
    this.__loadInternal(loadOptionsFrom(options));
  }

  __loadInternal(options: LoadOptions): void {
    if (this.#phase === "destroyed") return;
    const { recordId, record, processId, nextStepId, returnUrl } = options;
    const { onEngineReady, onEngineRendered, requestClose, onLoadFailed } = options;
    const additionalInfo = { ...options.additionalInfo }; // a copy, since this page makes notes in it that no other should see
    Object.assign(this, { recordId, record, processId, additionalInfo, nextStepId, returnUrl });
    Object.assign(this, { onEngineReady, onEngineRendered, requestClose, onLoadFailed });
    this.#sourceRecordId = recordId;
    this.draft = pageDraft(this);
    const signal = this.#enter("loading");
    this.#load(waitUnlessReplaced(signal)).catch((reason) => {
      if (signal.aborted) return;
      this.logger.error(reason);
      this.#fail(textOf(reason));
    });
  }

  #enter(phase: Phase): AbortSignal {
    this.#work.abort();
    this.#work = new AbortController();
    if (this.#phase !== "destroyed") this.#phase = phase;
    return this.#work.signal;
  }

  async #load(wait: Wait): Promise<void> {
    const { page, settings, refusal } = await wait(loadPage(this, wait));
    const isChecklist = this.additionalInfo.dpwActionType === "CHECKLIST";
    const input = isChecklist ? undefined : await wait(this.#takeUpDraft(page, wait));
    if (!page) {
      this.logger.error("Not qualified!");
      return this.#refuse(refusal, input);
    }

    if (settings) this.#settings = settings;
    this.#releaseRecords();
    this.#leavePage();
    const earlierInput = input && !page.isDisplayOnly ? inSectionsOf(page.lineSections, input) : undefined;
    const { savedId, savedLines, origins } = earlierInput ?? {};
    if (savedId) Object.assign(this.additionalInfo, { savedId, savedLines, origins });
    this.#reader = new PageReader(this, page, earlierInput);
    const isMade = page.makesRecord && !savedId;
    if (isMade && page.getObjectInfo(page.getHeaderMetaModel().objectName)?.["createable"] === false) {
      return this.#refuse(translatePageWords("Only the office can add this."), input);
    }

    this.#rootContainerId ||= `klor_dpx_delivery_root_container${nextRootContainerId++}`;
    // the records of a read-only page are read while the views build its editors
    const reading = this.holdsRecords ? undefined : this.#reader.read();
    reading?.then(undefined, () => undefined); // `processPageData` handles a failure
    if (reading) await wait(new Promise((sent) => setTimeout(sent))); // sends the request before the editors are built
    await wait(this.onEngineReady?.handler.call(this.onEngineReady.context));
    KLOR.getClient().getProgressMonitor().finish();
    this.#enter("open");
    // a sync may have ended since the records were read, and the page was not yet there to hear of it
    void this.processPageData(this.#reader.isOutdated ? undefined : reading);
  }

  /** Chooses the page's draft, and returns what was typed on the page before a power cut. */
  async #takeUpDraft(page: DPXPageMetaModel | undefined, wait: Wait): Promise<UnsavedInput | undefined> {
    // a page that creates a record from nothing has the same draft wherever it is opened
    const recordId = page?.getProcessType() === "STANDALONE CREATE" ? undefined : this.#sourceRecordId;
    const drafted = { recordId, processId: this.processId };
    const stored = await wait(storedDrafts(drafted));
    const others = DeliveryEngineImpl.engines.filter((other) => other !== this && other.#phase !== "closed");
    const inUse = others.map(({ draft }) => draft.keyOf());
    this.draft = chooseDraft(drafted, { stored, inUse, isSaved: this.additionalInfo.savedId !== undefined });
    return readInput(this.draft);
  }

  #refuse(reason = "", input?: UnsavedInput): void {
    this.#fail([reason, ...textOfUnsavedInput(input)].join("<br>"), "WARN");
  }

  /** Tells the technician why a page can't be shown, and then returns to the previous one. */
  #fail(text?: string, type: MessageOptions["type"] = "ERROR"): void {
    KLOR.getClient().getProgressMonitor().finish();
    this.unblockApplication();
    this.triggerViewLoadedEvent(this.#page?.isDisplayOnly !== false, false);
    this.tellLauncher(this.onLoadFailed);
    const { signal } = this.#work;
    const handler = () => {
      if (!signal.aborted) this.handleInplaceBackwardNavigation();
    };
    this.showMessage({ type, title: " ", text, buttons: ["OK"], handler, backAnswers: true });
  }

  /**
   * Reads the page's records, first when it opens and again whenever they are changed elsewhere. If the technician has begun to
   * type, the page keeps what it shows: a save writes only what was changed on it.
   */
  async processPageData(reading?: PromiseLike<DPXDeliveryData>, isAskedFor = true): Promise<void> {
    const reader = this.#reader;
    if (!reader || this.#phase !== "open") return;
    const signal = this.#enter("open");
    const isWanted = () => !signal.aborted && !reader.page.getDataModel().isInUse;
    try {
      const data = await (reading ?? reader.read());
      await reader.page.rules.noteNames(data);
      if (isWanted() && (isAskedFor || !isFailure(data.getError()))) this.onGetPageDataCompleted(data);
      else reader.isOutdated = true;
    } catch (reason) {
      this.logger.error(reason);
      if (isWanted()) this.#fail(textOf(reason));
    }
    // the page was closed while its records were read, which has marked them as open
    if (this.#phase !== "open") this.#releaseRecords();
  }

  /** Takes over what others have changed since the page was read, so that prices include it. Changes made on the page stay. */
  async catchUp(): Promise<void> {
    await this.#reader?.catchUp();
  }

  /** Whether the page keeps others from editing its records. A read-only page doesn't. */
  get holdsRecords(): boolean {
    return this.#phase !== "closed" && (this.#navigationStack.length > 0 || !this.#page?.isDisplayOnly);
  }

  onGetPageDataCompleted(data: DPXDeliveryData): void {
    const error = data.getError();
    if (isFailure(error)) return void this.#fail(textOf(error));
    if (data.getRawData().isQualified === false) {
      return void this.#refuse(translatePage("TAG090", "This record does not meet the qualification criteria."));
    }

    const { page, earlierInput: input } = this.#reader!;
    this.#reader!.earlierInput = undefined;
    resumeOrigins(data, this.additionalInfo.origins);
    const lost = input && resumeInput(data, input, page);
    this.recordId = data.getRawValues().Id;
    this.record = undefined;
    // kept here, since a code snippet removes the constants from the page's data
    this.#userTrunk = data.getRawData().klorConstants?.find(({ key }) => key === "KLOR.USERTRUNK")?.value ?? "";
    page.getDataModel().setData(data, true);
    if (lost) {
      page.getDataModel().noteChange();
      const notices = noticesOfOldInput(page, lost, this.draft.writtenAt);
      for (const notice of notices) this.showMessage(notice);
    }
    this.getEventBus().triggerEvent(new News("DATA_LOADED", this, page.getDataModel()));
    // for a saved record or restored input the event has already run, and the technician may have corrected its result
    if (!input && !this.additionalInfo.savedId) void this.#runOnLoadEvent(page);
    this.updateConflictState();
    this.triggerViewLoadedEvent(page.isDisplayOnly, true);
    this.#tellRendered(page, data.getRawValues());
  }

  #tellRendered(page: DPXPageMetaModel, record: TransactionRecord): void {
    if (!this.onEngineRendered) return;
    const type = record.attributes?.type ?? "";
    const name = escapeMarkup(String(unwrap(record[MetaData.getNameField(type)]) ?? ""));
    const title = escapeMarkup(page.getRawPageMetaData().processTitle);
    const fullTitle = name ? `${name}: &nbsp;&nbsp;${title}` : title;
    this.tellLauncher(this.onEngineRendered, page.getObjectLabel(type), fullTitle);
  }

  getModifiedFields(before: TransactionRecord, now: TransactionRecord): string[] {
    return Object.keys(now).filter((name) => now[name] !== before[name]);
  }

  async #runOnLoadEvent(page: DPXPageMetaModel): Promise<void> {
    const event = page.getHeaderMetaModel().getPageEventInfoFor("On Load");
    if (!event) return;
    this.blockApplication();
    try {
      await runEvents(page, [event]);
    } catch (reason) {
      this.showMessage({ type: "ERROR", text: officeMistake("step", "On Load", reason) });
    } finally {
      this.unblockApplication();
    }
  }

  /** Other modules cover the page, run its events, and leave the rest to this. */
  onInvokeEventsComplete(): void {
    this.unblockApplication();
  }

  // Moving between processes

  /** Releases the page's records, so that other pages can edit them. */
  closeProcess(): void {
    this.#enter("closed");
    this.#releaseRecords();
  }

  #leavePage(): void {
    this.#page?.destroy();
    this.#reader = undefined;
  }

  #releaseRecords(): void {
    if (!this.#rootContainerId) return;
    const data = { request: { requesterId: this.#rootContainerId } };
    this.getEventBus().triggerEvent(new Event("DPXDELIVERY.CLOSE_PROCESS", this, data));
  }

  doClose(): void {
    if (this.requestClose) return void this.requestClose.handler.call(this.requestClose.context);
    if (this.returnUrl) KLOR.navigateToCheckExternal(this.returnUrl.replace(/^%2F/, "/"));
    this.destroy();
  }

  /** Calls back with whether the page can close without losing input. */
  onCanClose(callback: (canClose: boolean) => void): void {
    callback(!this.getTargetData()?.hasUnsavedInput());
  }

  /** Remembers a process that is being left, or removes and returns the one that was left last. */
  updateNavigationStack(isForward: true, left: LeftProcess): void;
  updateNavigationStack(isForward: false): LeftProcess | undefined;
  updateNavigationStack(isForward: boolean, left?: LeftProcess): LeftProcess | undefined {
    if (!isForward) return this.#navigationStack.pop();
    this.#navigationStack.push(left!);
    return undefined;
  }

  /** The processes that the technician left to open one of their lines. */
  getNavigationStack(): LeftProcess[] {
    return this.#navigationStack;
  }

  /** Opens another process in place of this one. The technician returns to this one afterwards. */
  handleInplaceForwardNavigation(target: Target): void {
    if (this.#phase === "loading") return; // a second tap
    const { record, processId, additionalInfo } = this;
    const dpxProcessTitle = this.#page?.getRawPageMetaData().processTitle;
    this.updateNavigationStack(true, {
      recordId: this.#sourceRecordId,
      record,
      processId,
      additionalInfo,
      dpxProcessTitle,
    });
    this.#moveTo(target);
  }

  /** Returns to the process that was left last; without one, the page closes. */
  handleInplaceBackwardNavigation(): void {
    const left = this.updateNavigationStack(false);
    if (left) {
      this.#moveTo(left);
    } else {
      this.closeProcess();
      this.doClose();
    }
  }

  #moveTo({ recordId, record, processId, additionalInfo }: Target): void {
    this.closeProcess();
    const { returnUrl, onEngineReady, onEngineRendered, requestClose, onLoadFailed } = this;
    const callbacks = { onEngineReady, onEngineRendered, requestClose, onLoadFailed };
    this.__loadInternal({ recordId, record, processId, additionalInfo, returnUrl, ...callbacks });
  }

  /** Shows the record in another of its views. */
  navigateToViewprocess(target: Target): void {
    this.#moveTo(target);
  }

  /** The views that the record qualifies for; pages that edit have none. */
  async loadViewProcesses(
    record: { Id?: string },
    callback?: ((processes: ViewProcess[]) => void) | null,
    includesCurrent = false,
  ): Promise<ViewProcess[]> {
    const page = this.#page;
    if (!page?.isDisplayOnly) return [];
    const found = await request(this, "DPXDELIVERY.GET_VIEW_PROCESSES", { record });
    const marked = found.map((process) => ({
      ...process,
      isCurrentView: process.process_unique_id === this.processId,
    }));
    const processes = marked.filter(({ isCurrentView }) => includesCurrent || !isCurrentView);
    page.setAssociatedViewProcesses(processes);
    callback?.(processes);
    return processes;
  }

  get #page(): DPXPageMetaModel | undefined {
    return this.#reader?.page;
  }

  // Changes from elsewhere

  get #syncs() {
    return KLOR.getClient().getServiceInstance("com.tarvonel.client.syncmanager");
  }

  #noteSync(this: DeliveryEngineImpl): void {
    if (this.#reader) this.#reader.isOutdated = true;
  }

  /**
   * The technician may come back from a laptop's explorer, and go on with what they have typed there. If nothing has changed, a
   * read-only page isn't shown anew, since its event would run again, and its notices appear again.
   */
  async followExplorer(): Promise<void> {
    const shown = this.getTargetData()?.getData();
    if (this.#phase !== "open" || !shown || !isShared(this.recordId ?? "")) return;
    this.#noteSync();
    if (!this.#page!.isDisplayOnly) return this.catchUp();
    const latest = await this.#reader!.read();
    const [before, now] = [shown, latest].map((data) => JSON.stringify(data.getRawValues()));
    const isStillShown = this.getTargetData()?.getData() === shown;
    if (isStillShown && now !== before) await this.processPageData(Promise.resolve(latest), false);
  }

  /** After a save the page continues with the records it has created, even if some of its lines could not be saved. */
  noteStored(): void {
    const data = this.getTargetData()?.getData();
    const [savedLines, origins] = [lineIdsIn(data), data && originsOf(data)];
    Object.assign(this.additionalInfo, { savedId: this.recordId, savedLines, origins });
  }

  appDataHasBeenUpdated({ engine, changedData = [] }: DataChange): void {
    if (engine === this) return void this.#page?.getDataModel().noteSaved();
    const page = this.#page;
    const isList = page?.getProcessType() === "CHECKLIST LIST";
    // a read-only page also has to follow its lines, and the records whose names and numbers it shows
    const shown = page?.isDisplayOnly ? page.getDataModel().getShownIds() : undefined;
    const isConcerned = changedData.some(({ Id }) => this.#isShown(Id) || (Id && shown?.has(currentIdOf(Id))));
    // a read-only page may be covered by others: if its record is gone, the technician is told on returning to it
    if (isList || isConcerned) void this.processPageData(undefined, !page?.isDisplayOnly);
  }

  notifyDataChange({ recordId }: { recordId?: string }): void {
    if (this.#isShown(recordId)) void this.processPageData();
  }

  /** A sync may have given the record another id. */
  #isShown(recordId?: string): boolean {
    return Boolean(recordId) && currentIdOf(recordId) === currentIdOf(this.recordId);
  }

  async updateConflictState(): Promise<void> {
    const { recordId } = this;
    const answer = await request(this, "DPXDELIVERY.GET_RECORD_CONFLICTED", { recordId }).then(Boolean);
    if (recordId === this.recordId) this.setConflictState(answer);
  }

  /** If the technician is editing a record in conflict, warns them once. */
  setConflictState(isInConflict: boolean): void {
    const isNew = isInConflict && !this.#conflicts.has(this.recordId);
    if (isInConflict) this.#conflicts.add(this.recordId);
    else this.#conflicts.delete(this.recordId);
    if (isNew && this.#page && !this.#page.isDisplayOnly) {
      this.showMessage({
        type: "WARN",
        text: translatePage("TAG110", "This record has a sync conflict."),
        buttons: ["OK"],
      });
    }
  }

  /** Downloads the record again, and calls back with the outcome. */
  refreshFromServer(
    { recordId, objectName }: { recordId: string; objectName: string },
    callback: (outcome: { isSuccess: boolean; data?: unknown; error?: unknown }) => void,
  ): void {
    const data = { request: { data: { recordId, objectName }, callback } };
    this.application?.triggerEvent(new Event("DPXDELIVERY.DOWNLOAD_RECORD_ON_DEMAND", this, data));
  }

  isRecordDownloadedOnDemand(): Outcome<boolean> {
    const { recordId } = this;
    return request(this, "DPXDELIVERY.IS_DOD_RECORD", { recordId }).then((rows) => rows.length > 0);
  }

  // For screens and commands

  getPageMetaData(): DPXPageMetaModel | undefined {
    return this.#page;
  }

  getMetaModel(): DPXPageMetaModel | undefined {
    return this.#page;
  }

  getTargetData(): DPXPageModel | undefined {
    return this.#page?.getDataModel();
  }

  /** Writes what the editors hold into the page's records. */
  saveToModel(validate: boolean): ReadResult {
    return this.#page!.getDataModel().readBindings(validate);
  }

  resolveModel(): Resolution[] {
    return this.#page!.getDataModel().resolveBindings();
  }

  getSettings(): Settings {
    return this.#settings;
  }

  /** The id under which the page's records are marked as open. */
  getRootContainerId(): string {
    return this.#rootContainerId;
  }

  getObjectNameMap(): Record<string, string> {
    return this.#page ? objectNamesOf(this.#page.getRawPageMetaData()) : {};
  }

  getRecordId(): string | undefined {
    return this.recordId;
  }

  /** The record to which files are attached on this page. A page that creates a record has none until its data are read. */
  get fileOwnerId(): string | undefined {
    const isSource = this.#page?.makesRecord && this.recordId === this.#sourceRecordId;
    return isSource ? undefined : this.recordId;
  }

  /** The record that the page was opened for. */
  getSourceRecordId(): string | undefined {
    return this.#sourceRecordId;
  }

  /** The stock in the technician's van, or an empty text. */
  getUserTrunk(): string {
    return this.#userTrunk;
  }

  isFieldUpdatesEnabled(): boolean {
    return KLOR.getClient().getApplicationParameter("klor-fieldvalue-updates-enable") !== false;
  }

  /** The parts that other modules add to this page. */
  getExtensions(type: string): ExtensionDefinition[] {
    return extensionsFor(type, this.#page, this.getTargetData());
  }
}

function lineIdsIn(data?: DPXDeliveryData): Record<string, string[]> {
  const sections = Object.entries(data?.getRawValues().details ?? {});
  return Object.fromEntries(sections.map(([alias, { lines }]) => [alias, lines.flatMap(({ Id }) => Id ?? [])]));
}

/** The error's text as markup for a message. */
function textOf(error: unknown): string {
  const text = error instanceof Error ? error.message : typeof error === "string" ? error : JSON.stringify(error);
  return escapeMarkup(text);
}

KLOR.Package("com.tarvonel.client.dpxdelivery.engine").Class("DeliveryEngineImpl", DeliveryEngineImpl);
