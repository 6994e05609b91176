import { Event, News } from "#lib/api";
import { DatetimeUtil } from "#lib/datetimeutils";
import { escapeMarkup, KLOR, packageField } from "#lib/utils";
import { unwrap } from "#modules/com.tarvonel.client.data/src/impl";
import { type Callback, declareEventBus, type EngineOptions } from "#modules/com.tarvonel.client.dpxconsole/src/api";
import type { MessageOptions } from "#modules/com.tarvonel.client.dpxconsole/src/impl/messages";
import { request } from "#modules/com.tarvonel.client.mvc/src/api";
import type {
  LaunchDetails,
  LookupDisplayFields,
  PageLayoutDocument,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import { takeNews } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations/page-data/take-news";
import {
  originsOf,
  resumeOrigins,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations/saving/origins";
import type {
  DPXDeliveryData,
  Qualification,
  TransactionRecord,
} from "#modules/com.tarvonel.client.offline.sal.model/src/impl";
import { MetaData, type OfflineRecord, type Process } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { isStored } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/reading/read-record";
import { Draft, keysOfDrafts } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/draft";
import { currentIdOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import { PAGE_INPUT } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/page-input";
import { translatePage, translatePageWords } from "#toolkit/core/texts";
import { DPXChecklistPageMetaModel } from "./checklists/checklist-page-meta-model.ts";
import { type ExtensionDefinition, extensionsFor } from "./extensions.ts";
import type { Resolution } from "./fields/binding.ts";
import { type LoadOptions, loadOptionsFrom, type Target } from "./launch-options.ts";
import { objectNameIn } from "./layout-fields.ts";
import type { DPXPageDetail } from "./lines/page-detail.ts";
import { DPXPageMetaModel } from "./page-meta-model.ts";
import type { DPXPageModel, ReadResult } from "./page-model.ts";
import { platform } from "./platform.ts";
import { Settings } from "./settings.ts";
import { TellingEngine } from "./telling-engine.ts";
import {
  editedLinesIn,
  type InputSection,
  inSectionsOf,
  resumeInput,
  stillNewIn,
  textsIn,
  type UnsavedInput,
} from "./unsaved-input.ts";

/** A process that was left for one of its lines. */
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

/** Pages whose record is on the device already, and those that make one. */
const CHANGING = ["STANDALONE EDIT", "SOURCE TO TARGET CHILD"];
const MAKING = ["STANDALONE CREATE", "SOURCE TO TARGET ALL"];

/** Pages that another page must not edit at the same time. */
const EDITING = [...CHANGING, "CHECKLIST"];

/** For so long, in milliseconds, a technician knows what they were typing when the power went. */
const REMEMBERED = 12 * 60 * 60 * 1000;

let nextRootContainerId = 0;

const DPXDeliveryEngineEventBus = declareEventBus("com.tarvonel.client.dpxdelivery.impl", "DPXDeliveryEngineEventBus");

/** Runs one configured process on one record at a time: it loads the page, holds its data, and leads on to other processes. */
export class DeliveryEngineImpl extends TellingEngine {
  /** All that are there. A save in one may concern the others. */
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
  requestClose?: Callback;
  onLoadFailed?: Callback;

  /** What was changed on the page and not saved so far: it is there again when the process is opened after a power cut. */
  readonly draft = new Draft<UnsavedInput>(() => this.#draftKey);

  readonly #logger = KLOR.getLoggingService().getLogger("DPX-DEL-ENGINE-IMPL");
  readonly #navigationStack: LeftProcess[] = [];
  #page?: DPXPageMetaModel;
  #settings = new Settings();
  #sourceRecordId?: string;
  /** The record whose page holds the draft. A record that is made from nothing has one page, wherever it is opened. */
  #draftedFor?: string;
  /** Tells apart the drafts of several new records that are being made by one process; empty for the first. */
  #draftNumber = "";
  #rootContainerId = "";
  #objectNameMap: Record<string, string> = {};
  #lookupDisplayFieldMap?: LookupDisplayFields;
  #userTrunk = "";
  /** Of the records that this page has shown. */
  readonly #conflicts = new Set<string | undefined>();
  /** The process no longer holds its records open. */
  #isClosed = false;
  #isDestroyed = false;
  /** Until the page of a new load is there, the one before is left as it is. */
  #isLoading = false;
  /** Loads, and readings of a page's data: what comes back for an earlier one is not shown any more. */
  #errands = 0;
  /** Others may have changed the records since they were read. */
  #isOutdated = false;
  #catchingUp?: Promise<void>;
  /** From before the power went, until the page has its records. */
  #earlierInput?: UnsavedInput;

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
    if (this.#isDestroyed) return;
    this.#isDestroyed = true;
    this.#begin();
    this.#leavePage();
    this.#syncs?.unbindContext(this);
    DeliveryEngineImpl.removeEngine(this);
    // the engine that is left takes over what this one did for the console
    const successor = DeliveryEngineImpl.engines.at(-1) ?? null;
    if (this.application?.getApplicationStateHandler() === this) this.application.setApplicationStateHandler(successor);
    if (this.application?.getApplicationErrorHandler() === this) this.application.setApplicationErrorHandler(successor);
  }

  // Loading a page

  override run(options: EngineOptions = {}): void {
    this.#logger.debug("Finally running delivery engine!!!");
    this.options = options;
    this.__loadInternal(loadOptionsFrom(options));
  }

  __loadInternal(options: LoadOptions): void {
    if (this.#isDestroyed) return;
    const { recordId, record, processId, nextStepId, returnUrl } = options;
    const { onEngineReady, onEngineRendered, requestClose, onLoadFailed } = options;
    const additionalInfo = { ...options.additionalInfo }; // this page adds what counts for itself alone
    Object.assign(this, { recordId, record, processId, additionalInfo, nextStepId, returnUrl });
    Object.assign(this, { onEngineReady, onEngineRendered, requestClose, onLoadFailed });
    this.#sourceRecordId = this.#draftedFor = recordId;
    this.#isClosed = false;
    this.#isLoading = true;
    const isCurrent = this.#begin();
    this.#load(isCurrent).catch((reason) => {
      this.#logger.error(reason);
      if (isCurrent()) this.#fail(textOf(reason));
    });
  }

  /** Answers whether nothing else has begun since. */
  #begin(): () => boolean {
    const errand = ++this.#errands;
    return () => errand === this.#errands;
  }

  async #load(isCurrent: () => boolean): Promise<void> {
    const { recordId, processId, additionalInfo } = this;
    const isChecklist = additionalInfo.dpwActionType === "CHECKLIST";
    if (!isChecklist && !processId) return this.#fail("Process Id is missing!");
    const qualification = isChecklist ? undefined : await this.#qualify(processId!);
    if (!isCurrent()) return;
    if (qualification?.isQualified === false) {
      this.#logger.error("Not qualified!");
      return this.#refuse(qualification.errorMessage, isCurrent);
    }

    const progress = KLOR.getClient().getProgressMonitor();
    progress.start({ params: { stepTitle: "Loading DPX Delivery Engine..." } });
    progress.finishStep({ stepTitle: "Retrieving user information..." });
    progress.finishStep({ stepTitle: "Retrieving pagelayout and settings..." });
    const [userInfo, layout, isOpenElsewhere, settings] = await Promise.all([
      request(this, "DPXDELIVERY.GET_USERINFO", {}),
      request(this, "DPXDELIVERY.GET_PAGELAYOUT", { recordId, processId, additionalInfo }),
      request(this, "DPXDELIVERY.GET_RECORD_ALREADY_OPEN", { recordId, additionalInfo }),
      this.#navigationStack.length === 0 && request(this, "DPXDELIVERY.RETRIEVE_SETTINGS", { moduleId: "DPX002" }),
    ]);
    if (!isCurrent()) return;
    if ("error" in layout) return this.#fail(textOf(layout.error));
    progress.start({ params: { stepTitle: "Processing pagelayout and settings..." } });
    KLOR.getClient().triggerEvent(new News("GLOBAL.HANDLE_USER_INFO", this, userInfo));
    if (layout.response.dpxProcessType === "STANDALONE CREATE") this.#draftedFor = undefined;
    const input = isChecklist ? undefined : await this.#readDraft();
    if (!isCurrent()) return;
    if (settings) this.#settings = new Settings(settings);
    if (isOpenElsewhere) this.#showOnly(layout);

    this.#leavePage();
    const Page = layout.response.dpxProcessType.startsWith("CHECKLIST") ? DPXChecklistPageMetaModel : DPXPageMetaModel;
    const page = new Page(layout, userInfo, this);
    this.#page = page;
    this.#isClosed = false;
    this.#earlierInput = input && !page.isDisplayOnly ? inSectionsOf(sectionsIn(layout), input) : undefined;
    const { savedId, savedLines, origins } = this.#earlierInput ?? {};
    if (savedId) Object.assign(this.additionalInfo, { savedId, savedLines, origins });
    this.#objectNameMap = objectNamesOf(layout);
    this.#lookupDisplayFieldMap = layout.lookupDisplayFieldMap;
    await page.initialize();
    if (!isCurrent()) return;
    progress.start({ params: { stepTitle: "Starting to layout..." } });
    const isMade = MAKING.includes(page.getProcessType()) && !savedId;
    if (isMade && page.getObjectInfo(page.getHeaderMetaModel().objectName)?.["createable"] === false) {
      return this.#refuse(translatePageWords("Only the office can add this."), isCurrent);
    }

    this.#rootContainerId ||= `klor_dpx_delivery_root_container${nextRootContainerId++}`;
    // a page that holds no records open can have them read while the views build the editors that will show them
    const reading = this.#holdsRecords(page) ? undefined : this.#readPageData(page);
    reading?.then(undefined, () => undefined); // whoever waits for it hears of a failure
    if (reading) await new Promise((sent) => setTimeout(sent)); // else it would wait until the editors are built
    if (!isCurrent()) return;
    await this.onEngineReady?.handler.call(this.onEngineReady.context);
    if (!isCurrent()) return;
    progress.finish();
    this.#isLoading = false;
    void this.processPageData(reading);
  }

  async #refuse(reason: string | undefined, isCurrent: () => boolean): Promise<void> {
    const text = [reason, ...(await this.#tellOfUnsavedInput())].join("<br>");
    if (isCurrent()) this.#fail(text, "WARN");
  }

  get #draftKey(): string {
    return `${this.#draftKeyBegin}${this.#draftNumber}.${this.processId}`;
  }

  get #draftKeyBegin(): string {
    return `${PAGE_INPUT}${currentIdOf(this.#draftedFor) ?? ""}`;
  }

  /** Nothing when the power went just after the save of a new record, or when a saved one is gone. */
  async #readDraft(): Promise<UnsavedInput | undefined> {
    await this.#chooseDraft();
    const draft = await this.draft.read();
    const input = draft && stillNewIn(draft);
    if (draft && !input) this.draft.forget();
    if (!input) return undefined;
    const { values, before } = input.header;
    return (await isStored(values.Id!)) === Boolean(before) ? input : undefined;
  }

  /** The first that no other page is at work on. A page that comes back to its saved record begins a new one, as others do. */
  async #chooseDraft(): Promise<void> {
    const [begin, end] = [this.#draftKeyBegin, `.${this.processId}`];
    const stored = (await keysOfDrafts(`${begin}.`)).filter((key) => key.endsWith(end));
    const others = DeliveryEngineImpl.engines.filter((other) => other !== this && !other.#isClosed);
    const atWork = others.map((other) => other.#draftKey);
    const left = this.additionalInfo.savedId ? [] : stored.filter((key) => !atWork.includes(key));
    const numbers = left.map((key) => key.slice(begin.length, -end.length)).sort();
    let next = "";
    for (let count = 2; [...stored, ...atWork].includes(begin + next + end); count++) next = `.${count}`;
    this.#draftNumber = numbers[0] ?? next;
  }

  /** The record may have become closed to this page since: what was typed can still be written down elsewhere. */
  async #tellOfUnsavedInput(): Promise<string[]> {
    const input = await this.#readDraft();
    const texts = input ? textsIn(input) : [];
    const text = translatePageWords("You had typed this here and never saved it: {{texts}}");
    return texts.length > 0 ? [KLOR.string.substitute(text, { texts: quote(texts) })] : [];
  }

  #qualify(processId: string): Promise<Qualification> {
    return new Promise((answer) =>
      platform().getQualificationInfo(this.recordId ?? null, this.record ?? null, processId, answer),
    );
  }

  /** Two pages that edit the same record would undo each other's work. */
  #showOnly(layout: PageLayoutDocument): void {
    const type = layout.response.dpxProcessType;
    const mayEdit = KLOR.getClient().getApplicationParameter("klor-dpx-delivery-disable-test-record-open");
    if (mayEdit || !EDITING.includes(type)) return;
    if (type === "CHECKLIST") this.additionalInfo.specialProcessType = "VIEW";
    else layout.response.dpxProcessType = "VIEW RECORD";
    const text = translatePage("TAG111", "This record is open elsewhere and shown read-only.");
    this.showMessage({ type: "INFO", text, buttons: ["OK"] });
  }

  /** The one end of everything that can't be shown: back to where the technician came from. */
  #fail(text?: string, type: MessageOptions["type"] = "ERROR"): void {
    KLOR.getClient().getProgressMonitor().finish();
    this.unblockApplication();
    this.triggerViewLoadedEvent(this.#page?.isDisplayOnly !== false, false);
    this.#tellLauncher(this.onLoadFailed);
    const errand = this.#errands;
    const handler = () => {
      if (errand === this.#errands) this.handleInplaceBackwardNavigation();
    };
    this.showMessage({ type, title: " ", text, buttons: ["OK"], handler, backAnswers: true });
  }

  /**
   * Reads the page's records, also again after somebody has changed them. A page in which somebody has begun to type keeps
   * what it has: its save writes only what was changed there.
   */
  async processPageData(reading?: PromiseLike<DPXDeliveryData>, isAskedFor = true): Promise<void> {
    const page = this.#page;
    if (!page || this.#isLoading) return;
    const isCurrent = this.#begin();
    const isWanted = () => isCurrent() && !page.getDataModel().isInUse;
    this.#isOutdated = false;
    try {
      const data = await (reading ?? this.#readPageData(page));
      await page.noteNames(data);
      if (isWanted() && (isAskedFor || !isFailure(data.getError()))) this.onGetPageDataCompleted(data);
      else this.#isOutdated = true;
    } catch (reason) {
      this.#logger.error(reason);
      if (isWanted()) this.#fail(textOf(reason));
    }
    // the page has closed while its records were being taken
    if (this.#isClosed || this.#isLoading) this.#releaseRecords();
  }

  /** For saves and events: no sum or price may miss what others have changed since. What was changed on the page stays. */
  async catchUp(): Promise<void> {
    const page = this.#page;
    const isOutdated = this.#isOutdated || this.#syncs?.getIsRunning();
    if (!isOutdated || !page || !this.#hasStoredRecord(page)) return this.#catchingUp;
    this.#isOutdated = false;
    // a second save must not write before it has ended
    this.#catchingUp = Promise.resolve(this.#catchingUp).then(() => this.#takeNews(page));
    return this.#catchingUp;
  }

  /** A page that makes a record goes on with it after a save. */
  #hasStoredRecord(page: DPXPageMetaModel): boolean {
    const type = page.getProcessType();
    return CHANGING.includes(type) || (type !== "CHECKLIST" && this.additionalInfo.savedId !== undefined);
  }

  async #takeNews(page: DPXPageMetaModel): Promise<void> {
    try {
      const stored = await this.#readPageData(page, true);
      if (isFailure(stored.getError())) throw stored.getError();
      await takeNews(page.getDataModel().getData()!, stored, page.computedFields);
      page.getDataModel().executeBinding(true);
    } catch (reason) {
      this.#logger.error(reason); // the page is saved with what it has
    }
  }

  #readPageData(page: DPXPageMetaModel, refreshData = false): PromiseLike<DPXDeliveryData> {
    const type = page.getProcessType();
    const isChecklist = type === "CHECKLIST";
    const { savedId, savedLines } = this.additionalInfo;
    return request(this, type === "CHECKLIST LIST" ? "DPXDELIVERY.GET_TEMPLATEDATA" : "DPXDELIVERY.GET_PAGEDATA", {
      recordId: isChecklist ? this.#sourceRecordId : this.recordId,
      targetId: savedId ?? (isChecklist ? this.additionalInfo.targetId : undefined),
      processId: this.processId,
      qualify: !(isChecklist && this.additionalInfo.qualify === false),
      // the process has filled the record before, and somebody may have corrected it
      refreshData: refreshData || Boolean(savedId ?? this.#earlierInput),
      editedLines: this.#earlierInput && editedLinesIn(this.#earlierInput),
      savedLines,
      objectNameMap: this.#objectNameMap,
      lookupDisplayFieldMap: this.#lookupDisplayFieldMap,
      layout: page.getRawPageMetaData(),
      requesterId: this.#holdsRecords(page) ? this.#rootContainerId : undefined,
    });
  }

  /** Nobody else is kept from a record that is only shown, or that this page has given back. */
  #holdsRecords(page: DPXPageMetaModel): boolean {
    return !this.#isClosed && (this.#navigationStack.length > 0 || !page.isDisplayOnly);
  }

  onGetPageDataCompleted(data: DPXDeliveryData): void {
    const page = this.#page!;
    const error = data.getError();
    if (isFailure(error)) return void this.#fail(textOf(error));

    const input = this.#earlierInput;
    this.#earlierInput = undefined;
    resumeOrigins(data, this.additionalInfo.origins);
    const lost = input && resumeInput(data, input, page);
    this.recordId = data.getRawValues().Id;
    this.record = undefined;
    this.#userTrunk = data.getRawData().klorConstants?.find(({ key }) => key === "KLOR.USERTRUNK")?.value ?? "";
    page.getDataModel().setData(data, true);
    if (lost) {
      page.getDataModel().noteChange();
      this.#tellOfOldInput(this.draft.writtenAt);
      this.#tellOfLostLines(page, lost.sections);
      this.tellOfLostTexts(lost.texts);
      this.#tellOfLostNumbers(lost.numbers);
    }
    this.getEventBus().triggerEvent(new News("DATA_LOADED", this, page.getDataModel()));
    // what it has done has been saved or has come back with the input, and somebody may have corrected it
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
    this.#tellLauncher(this.onEngineRendered, page.getObjectLabel(type), fullTitle);
  }

  /** The page goes on, whatever they do with it. */
  #tellLauncher(callback?: Callback, ...said: string[]): void {
    const tell = callback?.handler as ((...said: string[]) => void) | undefined;
    try {
      tell?.apply(callback!.context, said);
    } catch (reason) {
      this.#logger.error(reason);
    }
  }

  /** The names of the values that differ. */
  getModifiedFields(before: TransactionRecord, now: TransactionRecord): string[] {
    return Object.keys(now).filter((name) => now[name] !== before[name]);
  }

  /** Days later nobody remembers what they have begun here, and a new record must not look as if the office had filled it in. */
  #tellOfOldInput(writtenAt?: string): void {
    const isOld = writtenAt && Date.now() - DatetimeUtil.parseGMTDate(writtenAt).getTime() > REMEMBERED;
    if (!isOld) return; // nor where an earlier version hasn't noted the time
    const text = translatePageWords(
      "You typed something here on {{time}} and never saved it. It is still on this page.",
    );
    const time = DatetimeUtil.getFormattedDatetime(DatetimeUtil.convertToTimezone(writtenAt));
    this.showMessage({ type: "INFO", text: KLOR.string.substitute(text, { time }), buttons: ["OK"] });
  }

  #tellOfLostLines(page: DPXPageMetaModel, incomplete: string[]): void {
    if (incomplete.length === 0) return;
    const sections = page.getDetailMetaModel()!.getChildNode("details") as DPXPageDetail[];
    const shortened = sections.filter(({ layoutId }) => incomplete.includes(layoutId));
    const text = translatePageWords(
      "You changed a line in {{sections}} and never saved it. The line has been deleted since, and your change with it.",
    );
    const titles = shortened.map(({ title }) => `"${escapeMarkup(title)}"`).join(", ");
    this.showMessage({ type: "WARN", text: KLOR.string.substitute(text, { sections: titles }), buttons: ["OK"] });
  }

  tellOfLostTexts(texts: string[]): void {
    if (texts.length === 0) return;
    const text = translatePageWords(
      "The office has taken away or shortened the fields in which you had typed this: {{texts}}",
    );
    this.showMessage({ type: "WARN", text: KLOR.string.substitute(text, { texts: quote(texts) }), buttons: ["OK"] });
  }

  #tellOfLostNumbers(numbers: string[]): void {
    if (numbers.length === 0) return;
    const text = translatePageWords(
      "What you had typed doesn't fit in these fields for numbers. Please enter it again:",
    );
    this.showMessage({ type: "WARN", text: [text, ...numbers.map(escapeMarkup)].join("<br>"), buttons: ["OK"] });
  }

  async #runOnLoadEvent(page: DPXPageMetaModel): Promise<void> {
    const event = page.getHeaderMetaModel().getPageEventInfoFor("On Load");
    if (!event) return;
    this.blockApplication();
    try {
      await request(this, "DPXDELIVERY.INVOKE_EVENTS", {
        events: [event],
        data: page.getDataModel().getData()!,
        metadata: page.getRawPageMetaData(),
        deliveryEngine: this,
        additionalInfo: { dpxProcessId: this.processId, nextStepId: this.nextStepId },
      });
    } catch (reason) {
      this.#logger.error(reason);
    } finally {
      this.unblockApplication();
    }
  }

  /** Laptops close the window that they came from when the new one shows its record. */
  triggerViewLoadedEvent(isView: boolean, hasWindow: boolean, engine: DeliveryEngineImpl = this): void {
    const clientType = String(KLOR.getClient().getApplicationParameter("client-type")).toLowerCase();
    if (!isView || clientType !== "laptop") return;
    const appWindow = hasWindow ? engine.requestClose?.context : undefined;
    this.application?.triggerEvent(new News("DPXDELIVERY.VIEW_LOADED", engine, appWindow));
  }

  // From one process to another

  /** Gives back the records that the page holds open. */
  closeProcess(): void {
    this.#isClosed = true;
    this.#releaseRecords();
  }

  #releaseRecords(): void {
    if (!this.#rootContainerId) return;
    const data = { request: { requesterId: this.#rootContainerId } };
    this.getEventBus().triggerEvent(new Event("DPXDELIVERY.CLOSE_PROCESS", this, data));
  }

  #leavePage(): void {
    if (!this.#page) return;
    if (!this.#isClosed) this.closeProcess();
    this.#page.destroy();
    this.#page = undefined;
  }

  doClose(): void {
    if (this.requestClose) return void this.requestClose.handler.call(this.requestClose.context);
    if (this.returnUrl) KLOR.navigateToCheckExternal(this.returnUrl.replace(/^%2F/, "/"));
    this.destroy();
  }

  /** Whether nothing would be lost that was typed here. */
  onCanClose(callback: (canClose: boolean) => void): void {
    callback(!this.getTargetData()?.hasUnsavedInput());
  }

  /** Remembers a process that is left, or gives back the one that was left last. */
  updateNavigationStack(isForward: true, left: LeftProcess): void;
  updateNavigationStack(isForward: false): LeftProcess | undefined;
  updateNavigationStack(isForward: boolean, left?: LeftProcess): LeftProcess | undefined {
    if (!isForward) return this.#navigationStack.pop();
    this.#navigationStack.push(left!);
    return undefined;
  }

  /** The processes that were left for one of their lines, the last one nearest. */
  getNavigationStack(): LeftProcess[] {
    return this.#navigationStack;
  }

  /** Opens a process in the place of this one, which is remembered. */
  handleInplaceForwardNavigation(target: Target): void {
    if (this.#isLoading) return; // a second tap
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

  // What happens elsewhere

  get #syncs() {
    return KLOR.getClient().getServiceInstance("com.tarvonel.client.syncmanager");
  }

  #noteSync(this: DeliveryEngineImpl): void {
    this.#isOutdated = true;
  }

  /** The page goes on with what it has made, also where some of its lines could not be saved. */
  noteStored(): void {
    const data = this.getTargetData()?.getData();
    const [savedLines, origins] = [lineIdsIn(data), data && originsOf(data)];
    Object.assign(this.additionalInfo, { savedId: this.recordId, savedLines, origins });
  }

  appDataHasBeenUpdated({ engine, changedData = [] }: DataChange): void {
    if (engine === this) return void this.#page?.getDataModel().noteSaved();
    const page = this.#page;
    const isList = page?.getProcessType() === "CHECKLIST LIST";
    // whoever reads a record also reads its lines, and the names and numbers of what it refers to
    const shown = page?.isDisplayOnly ? page.getDataModel().getShownIds() : undefined;
    const isConcerned = changedData.some(({ Id }) => this.#isShown(Id) || (Id && shown?.has(currentIdOf(Id))));
    // it may lie below others, and the office may have taken its record away: who comes back to it hears of that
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

  /** Tells the technician once, if they are about to change the record. */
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

  /** Downloads the record anew. The caller hears how it went. */
  refreshFromServer(
    { recordId, objectName }: { recordId: string; objectName: string },
    callback: (outcome: { isSuccess: boolean; data?: unknown; error?: unknown }) => void,
  ): void {
    const data = { request: { data: { recordId, objectName }, callback } };
    this.application?.triggerEvent(new Event("DPXDELIVERY.DOWNLOAD_RECORD_ON_DEMAND", this, data));
  }

  async isRecordDownloadedOnDemand(): Promise<boolean> {
    const rows = await request(this, "DPXDELIVERY.IS_DOD_RECORD", { recordId: this.recordId });
    return rows.length > 0;
  }

  // What screens and commands ask

  getPageMetaData(): DPXPageMetaModel | undefined {
    return this.#page;
  }

  getMetaModel(): DPXPageMetaModel | undefined {
    return this.#page;
  }

  getTargetData(): DPXPageModel | undefined {
    return this.#page?.getDataModel();
  }

  /** Takes what the editors hold over into the page's records. */
  saveToModel(validate: boolean): ReadResult {
    return this.#page!.getDataModel().readBindings(validate);
  }

  resolveModel(): Resolution[] {
    return this.#page!.getDataModel().resolveBindings();
  }

  getSettings(): Settings {
    return this.#settings;
  }

  /** The page as the owner of the records that it holds open. */
  getRootContainerId(): string {
    return this.#rootContainerId;
  }

  getObjectNameMap(): Record<string, string> {
    return this.#objectNameMap;
  }

  getRecordId(): string | undefined {
    return this.recordId;
  }

  /** The record that the page's files belong to. One that is made from another's page gets its id with the page's data. */
  get fileOwnerId(): string | undefined {
    const isSource = MAKING.includes(this.#page?.getProcessType() ?? "") && this.recordId === this.#sourceRecordId;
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

  /** What other modules add to pages of this kind. */
  getExtensions(type: string): ExtensionDefinition[] {
    return extensionsFor(type, this.#page, this.getTargetData());
  }
}

/** "header" and each line section with their objects. */
function objectNamesOf({ page }: PageLayoutDocument): Record<string, string> {
  const sections = page.details.map(({ DetailLayout }) => [DetailLayout.Id, objectNameIn(DetailLayout)]);
  return Object.fromEntries([["header", packageField(page.header.headerLayout, "Object_Name__c")], ...sections]);
}

function sectionsIn({ page }: PageLayoutDocument): InputSection[] {
  return page.details.map(({ dtlLayoutId, DetailLayout }) => ({
    layoutId: dtlLayoutId,
    objectName: objectNameIn(DetailLayout),
    title: packageField(DetailLayout, "Name__c") ?? "",
  }));
}

function lineIdsIn(data?: DPXDeliveryData): Record<string, string[]> {
  const sections = Object.entries(data?.getRawValues().details ?? {});
  return Object.fromEntries(sections.map(([alias, { lines }]) => [alias, lines.flatMap(({ Id }) => Id ?? [])]));
}

function isFailure(error: unknown): boolean {
  return typeof error === "object" && error ? error instanceof Error || Object.keys(error).length > 0 : Boolean(error);
}

/** What somebody has typed, as messages take it. */
function quote(texts: string[]): string {
  return texts.map((each) => `"${escapeMarkup(each)}"`).join(", ");
}

/** As messages take it. */
function textOf(error: unknown): string {
  const text = error instanceof Error ? error.message : typeof error === "string" ? error : JSON.stringify(error);
  return escapeMarkup(text);
}

KLOR.Package("com.tarvonel.client.dpxdelivery.engine").Class("DeliveryEngineImpl", DeliveryEngineImpl);
