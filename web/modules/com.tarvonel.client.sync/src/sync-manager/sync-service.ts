import { type AbstractApplication, EventDispatcher } from "#lib/api";
import { DatetimeUtil } from "#lib/datetimeutils";
import { Deferred, KLOR, type Outcome } from "#lib/utils";
import { Cache, type UserInfo } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { getUserInfo } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/colleagues";
import type { ExternalAnswer, RunState, StartParameters, StepGroup, SyncManager, SyncType } from "../api.ts";
import type { SyncLocalMetadata } from "../configuration/local-metadata.ts";
import type { InstallBaseExtension } from "../extensions/install-base.ts";
import type { PluginMethods } from "../server-questions.ts";
import { askMember } from "../sync-step/callbacks.ts";
import { SyncEventCollection } from "../sync-step/sync-event-collection.ts";
import type { SyncStep } from "../sync-step.ts";
import type { SyncImpl } from "../synchronizer/sync-impl.ts";
import type { SyncSetting } from "../synchronizer/sync-settings.ts";
import { SYNCS, UPLOAD } from "../syncs.ts";
import * as conflicts from "../utils/conflicts.ts";
import { isConfigSync, isDataPurge, isDataSync, isInitialSync } from "../utils/sync-types.ts";
import { AttachmentRuns } from "./attachment-runs.ts";
import { AttachmentsOnDemand } from "./attachments-on-demand.ts";
import { AutoLock } from "./auto-lock.ts";
import { watchConnection } from "./connection.ts";
import { checkEncryption } from "./encryption-check.ts";
import { SyncEvent, SyncEventDispatcher } from "./events.ts";
import { FailedRuns } from "./failed-runs.ts";
import { finishRun } from "./finish-run.ts";
import { LocationRun } from "./location-run.ts";
import { trackProgress } from "./progress.ts";
import { SideRun } from "./side-run.ts";

/** A sync, from the moment when it is asked for until it has finished or been stopped. */
export interface Run {
  readonly type: SyncType;
  readonly startedAt: Date;
  /** The groups that have not started yet. */
  groups: StepGroup[];
  group?: StepGroup;
  runner?: SyncEventCollection;
  phase:
    | "beginning"
    | "running"
    | "paused"
    | "finishing" // all steps are done, or one has failed
    | "over"; // the end is being announced, and nobody can stop the run any more
}

const PLUGINS = "com.tarvonel.client.sync.syncserviceplugin";
const ANSWER_LIMIT = 60_000;

declare module "#lib/core" {
  interface Services {
    "com.tarvonel.client.syncmanager": SyncService;
  }
}

export interface SyncService extends PluginMethods {}

/** Runs one sync at a time, group after group, and reports its progress. */
export class SyncService extends EventDispatcher implements SyncManager {
  readonly logger = KLOR.getLoggingService().getLogger("SYNC-MANAGER");
  readonly failedRuns = new FailedRuns(this.logger);
  readonly autoLock = new AutoLock(this.logger);
  /** The steps of each kind of run. Other modules add their own. */
  readonly __defaultEventConfig = structuredClone(SYNCS) as Record<string, StepGroup[] | undefined>;
  readonly #attachments = new AttachmentRuns(this);
  readonly #location = new LocationRun(this);
  readonly #onDemand = new AttachmentsOnDemand(this);
  #run?: Run;
  #dispatcher?: SyncEventDispatcher;
  #isPrepared = false;
  #userInfo?: UserInfo;
  /** Runs that wait for the end of the data sync in progress. */
  #queue: StartParameters[] = [];

  constructor() {
    super();
    this.addPluginMethods();
  }

  /** Adds the methods by which screens ask the server outside any run. They don't replace the manager's own. */
  addPluginMethods(): void {
    const { pluginMethods = {} } = KLOR.Package(PLUGINS) as { pluginMethods?: Record<string, unknown> };
    for (const [name, method] of Object.entries(pluginMethods)) {
      if (!(name in this)) Object.assign(this, { [name]: method });
    }
  }

  startSync(params: StartParameters = {}): EventDispatcher | undefined {
    const { type = "ONECALLSYNC", state, eventConfig } = params;
    this.logger.info(() => `Sync Request: ${type}(${JSON.stringify(params)})`);
    if (!this.#makesWay(type, params)) return undefined;
    if (type === "LOCATION" && !this.isLocationTrackingEnabled()) {
      this.logger.info("Location Tracking is NOT Enabled for this User By Admin");
      return undefined;
    }
    const groups = structuredClone(eventConfig ?? this.__defaultEventConfig[type]); // the run removes groups from it
    if (!groups) {
      this.logger.error(`Unknown sync type '${type}'`);
      return undefined;
    }
    this.logger.info(`Ready to run: '${type}'`);
    const run: Run = { type, groups, startedAt: new Date(), phase: "beginning" };
    this.#run = run;
    this.#dispatcher = new SyncEventDispatcher();
    this.failedRuns.requestIdFor(type, true);
    this.autoLock.prevent();
    KLOR.doLater(() => this.#begin(run, state)); // the caller binds its listeners first
    return this.#dispatcher;
  }

  stopSync(isConnectionFailure = false): boolean {
    const run = this.#run;
    if (run?.phase === "over") return true;
    this.#attachments.stop();
    if (!run) return false;
    this.#rememberFailure(isConnectionFailure);
    run.runner?.stopAll();
    this.#forget(run);
    this.logger.info("Sync stopped");
    this.dispatchEvent("SYNC_STOPPED", this);
    return true;
  }

  /**
   * A pause counts as a lost connection unless the caller says otherwise: a device may report a connection while requests fail.
   */
  pauseSync(isConnectionFailure = true): void {
    const run = this.#run;
    if (!run) {
      if (this.#attachments.pause()) this.dispatchEvent("SYNC_PAUSED", this);
      return;
    }
    // a paused run is paused again, since a step may have gone on by itself to find out whether there is a connection
    if (run.phase === "running" || run.phase === "paused") {
      run.phase = "paused";
      run.runner?.pauseAll();
      this.logger.info("Sync paused");
      this.dispatchEvent("SYNC_PAUSED", this);
    }
    this.#rememberFailure(isConnectionFailure);
  }

  resumeSync(): void {
    const run = this.#run;
    if (!run && this.#attachments.resume()) this.dispatchEvent("SYNC_RESUMED", this);
    if (run?.phase !== "paused") return;
    run.phase = "running";
    run.runner?.resumeAll();
    this.logger.info("Sync resumed");
    this.dispatchEvent("SYNC_RESUMED", this);
  }

  /**
   * Transfers the files that belong to the synced records. Returns a dispatcher, or nothing if this type of sync brings no
   * files.
   */
  startAttachmentSync(params?: { syncType?: SyncType } | null): EventDispatcher | undefined {
    return this.#attachments.start(params?.syncType);
  }

  stopAttachmentSync(): boolean {
    return this.#attachments.stop();
  }

  /** Called when the first files have arrived, or were given up. From then on, nothing stands in the way of a restart. */
  onFirstFilesEnded(): void {
    void checkEncryption(this.logger);
    if (!this.#run) this.dispatchEvent("SYNC_STOPPED", {}); // during a run, listeners would take it for that run's end
  }

  startLocationSync(): void {
    this.#location.start();
  }

  isLocationSyncRunning(): boolean {
    return this.#location.isRunning;
  }

  /** Fetches a single record. Resolves when the attempt has ended, whether it has succeeded or not. */
  downloadOnDemand(recordId: string, callback?: () => void): Outcome<void> {
    const done = new Deferred<void>();
    new SideRun({
      group: ["SyncDownloadOnDemand"],
      state: { recordId },
      listener: { dispatchEvent: (name, data) => this.triggerEvent(new SyncEvent(name, this, data)) },
      onCompleted: () => {
        done.resolve();
        callback?.();
      },
    }).start();
    return done.promise();
  }

  downloadAttachmentOnDemand(recordId?: string): void {
    this.#onDemand.download(recordId);
  }

  cancelAttachmentDownloadOnDemand(recordId?: string): void {
    this.#onDemand.cancel(recordId);
  }

  /** "waiting", "downloading" or "error"; empty if nobody has asked for the file, or if it has arrived. */
  downloadAttachmentOnDemandStatus(recordId: string): string {
    return this.#onDemand.statusOf(recordId);
  }

  downloadAttachmentOnDemandClearError(recordId: string): void {
    this.#onDemand.clearError(recordId);
  }

  /** Fires the event on the manager, and on the dispatcher of the latest run. */
  dispatchEvent(name: string, data?: unknown): void {
    this.triggerEvent(new SyncEvent(name, this, data));
    this.#dispatcher?.triggerEvent(new SyncEvent(name, this, data));
  }

  /** Ends the run in progress, whether it has succeeded or not. */
  __finalizeSync(): void {
    const run = this.#run;
    if (!run || hasEnded(run)) return;
    run.phase = "finishing";
    if (this.getState("FAILED")) run.runner?.stopAll();
    void finishRun(this, run);
  }

  isCurrent(run: Run): boolean {
    return this.#run === run;
  }

  /** Makes way for the next run. */
  release(run: Run): void {
    if (!this.isCurrent(run)) return;
    this.#forget(run);
    if (isDataSync(run.type)) this.#startQueued();
  }

  getSyncImpl(): SyncImpl | undefined {
    return KLOR.getCurrentApplication<Application>()?.getSyncImpl?.();
  }

  getSyncType(): SyncType | undefined {
    return this.#run?.type;
  }

  getIsRunning(): boolean {
    return Boolean(this.#run);
  }

  readonly isDataSync = isDataSync;
  readonly isConfigSync = isConfigSync;
  readonly isInitialSync = isInitialSync;
  readonly isDataPurge = isDataPurge;
  readonly checkConnectivity = watchConnection((isConnected) =>
    this.dispatchEvent("CONNECTIVITY_CHANGED", { isConnected }),
  );

  /** Checks the connection right away. Apart from that, it is watched for as long as the page lives. */
  checkConnectionService(): void {
    void this.checkConnectivity();
  }

  /**
   * For work outside the syncs during which the device must not lock itself. Whoever prevents the lock has to allow it again.
   */
  enableDisableAutoLock(isPrevented: boolean): void {
    if (isPrevented) this.autoLock.prevent();
    else this.autoLock.allow();
  }

  /** Stores again which objects make up the installed base. */
  async loadInstallBaseTable(): Promise<void> {
    const name = "com.tarvonel.client.offline.sal.model.sync.extensions.InstallBaseExtension";
    await KLOR.create<InstallBaseExtension>(name).perform(this);
  }

  /** Whether a data sync may start. */
  validateDataSyncSequence(): boolean {
    const type = this.getSyncType();
    return !isDataSync(type) && !isConfigSync(type) && !isDataPurge(type);
  }

  getEventConfig(): StepGroup[] | undefined {
    return this.#run?.groups;
  }

  repeatGroup(): boolean {
    if (!this.#run?.group) return false;
    this.#run.groups.unshift(this.#run.group);
    return true;
  }

  getState(): RunState;
  getState<Key extends keyof RunState>(key: Key): RunState[Key];
  getState(key?: keyof RunState): unknown {
    const state: RunState = this.#run?.runner?.getState() ?? {};
    return key ? state[key] : state;
  }

  setState<Key extends keyof RunState>(key: Key, value: RunState[Key]): void {
    this.#run?.runner?.setState(key, value);
  }

  getRequestId(replace?: boolean): string {
    return this.failedRuns.requestIdFor(this.getSyncType(), replace);
  }

  isEnableLogging(): boolean {
    const type = this.getSyncType();
    return isDataSync(type) || isDataPurge(type) || isInitialSync(type) || type === "CONFIG";
  }

  setLastFailedSyncType(isConnectionFailure?: boolean, isCancelled?: boolean): void {
    if (this.#run && (isConnectionFailure || isCancelled)) this.failedRuns.rememberType(this.#run.type);
  }

  setLastFailedRequestId(isConnectionFailure?: boolean, isCancelled?: boolean): void {
    if (this.#run && (isConnectionFailure || isCancelled)) this.failedRuns.rememberId(this.#run.type);
  }

  saveLastFailedSyncTypesToDb(): void {
    this.failedRuns.storeTypes();
  }

  resetLastFailedSyncTypesStatus(): void {
    if (this.#run) this.failedRuns.forgetType(this.#run.type);
  }

  /**
   * Prepares an empty device, after the data sync in progress if there is one. Calls back even if that fails: the first sync
   * then tells what is wrong.
   */
  beforeFirstRun(callback: () => void): void {
    const preparation = this.startSync({ type: "PREINITIAL" });
    const awaited = preparation ?? this.#dispatcher!;
    const goOn = () => {
      awaited.unbind("SYNC_STOPPED", goOn);
      KLOR.doLater(() => {
        if (!preparation) return this.beforeFirstRun(callback);
        this.#isPrepared = true;
        callback();
      });
    };
    awaited.bind("SYNC_STOPPED", goOn);
  }

  beforeFirstRunCompleted(isCompleted?: boolean): boolean {
    this.#isPrepared = isCompleted ?? this.#isPrepared;
    return this.#isPrepared;
  }

  /**
   * Brings the device's own tables to their current form. Returns whether the configuration is complete, and fails if the
   * device can't be read; the callback then gets false.
   */
  validateLocalMetadata(callback?: (isValid: boolean) => void): Promise<boolean> {
    const [name, runner] = ["SyncLocalMetadata", new SyncEventCollection(this)];
    const step = KLOR.create<SyncLocalMetadata>(`com.tarvonel.client.sync.api.${name}`, {}, name, runner);
    const answer = askMember(step, step.validateSchema);
    if (callback) answer.then(callback, () => callback(false));
    return answer;
  }

  /** Adds another pass to the data sync in progress, for the changes that this pass has held back. */
  triggerRecursiveDataSync(callback: () => void): void {
    this.#run?.groups.unshift(...structuredClone(UPLOAD as StepGroup[]));
    callback();
  }

  triggerExternalRequest(
    recordIds: string[],
    { handler, context }: { handler(answer: ExternalAnswer): void; context?: unknown },
  ): void {
    const dispatcher = this.#dispatcher;
    const answer = (data: ExternalAnswer) => {
      clearTimeout(limit);
      dispatcher?.unbind("INSERT_LOCAL_RECORDS_RESPONSE", hear);
      handler.call(context, data);
    };
    const hear = ({ data }: SyncEvent<ExternalAnswer>) => answer(data ?? {});
    const limit = setTimeout(() => answer({ error: "No answer" }), ANSWER_LIMIT);
    dispatcher?.bind("INSERT_LOCAL_RECORDS_RESPONSE", hear);
    this.dispatchEvent("INSERT_LOCAL_RECORDS", { syncType: "INSERT_LOCAL_RECORDS", requestData: { recordIds } });
  }

  getUserInfo(callback: (user: UserInfo) => void, context?: unknown): void {
    const answer = (user: UserInfo) => callback.call(context, user);
    if (this.#userInfo) answer(this.#userInfo);
    else Cache.readObjectFromDBCache<UserInfo>("USER_INFO").done((stored) => answer(stored || getUserInfo()));
  }

  setUserInfo(user: UserInfo): void {
    this.#userInfo = user;
  }

  getConflictCount(callback: (count: { count: number } | null) => void): void {
    void conflicts.getSyncConflictCount().then(callback);
  }

  /** Passes on the conflicts by id, or null if there are none. */
  getConflicts(callback: (found: Record<string, conflicts.Conflict> | null) => void): void {
    void conflicts.getSyncConflicts().then(callback);
  }

  getDetailedSyncConflicts(callback: (found: conflicts.DetailedConflict[]) => void): void {
    void conflicts.getDetailedSyncConflicts().then(callback);
  }

  readonly getDisplayableConflicts = this.getDetailedSyncConflicts;

  isLocationTrackingEnabled(): boolean {
    return this.#isOn("ENABLE_LOCATION");
  }

  isGearlensEnabled(): boolean {
    return this.#isOn("ENABLE_GEARLENS");
  }

  isGetPriceEnabled(): boolean {
    return this.#isOn("GET_PRICE_ENABLED");
  }

  isGetPriceEnabledDuringAggressiveSync(): boolean {
    return this.#isOn("GET_PRICE_ENBABLED_DURING_AGGRESSIVE_SYNC");
  }

  isChecklistEnabled(): boolean {
    return this.#isOn("CHECKLIST_ENABLED");
  }

  #isOn(setting: SyncSetting): boolean {
    return Boolean(this.getSyncImpl()?.getSyncSettingValue(setting));
  }

  /** Returns whether a run of this type may start. If need be, stops the one in progress. */
  #makesWay(type: SyncType, params: StartParameters): boolean {
    const running = this.getSyncType();
    if (isDataSync(type) && !this.validateDataSyncSequence()) {
      this.logger.info("Could not initiate Data sync");
      return false;
    }
    if (!running) return true;
    this.logger.info(`Running Sync: ${running}`);
    if (type === "INSERT_LOCAL_RECORDS") {
      if (isDataSync(running)) {
        this.logger.info(`Pushing Sync ${type} in Queue`);
        this.#queue.push(params);
      } else {
        this.logger.info("Rejecting external request for inserting local records");
        this.dispatchEvent("SYNC_REQUEST_REJECTED", { syncType: type });
      }
      return false;
    }
    if (isDataSync(running)) {
      this.logger.info(`Could not initiate ${type}`);
      return false;
    }
    this.logger.info(`Stopping Sync: '${running}'`);
    this.stopSync();
    return true;
  }

  #forget({ type }: Run): void {
    if (type === "INITIAL") this.#isPrepared = false; // the next first sync has to create empty tables again
    this.#run = undefined;
    this.autoLock.allow();
  }

  /** Sends all records that the explorer has asked for during a data sync, in one run. */
  #startQueued(): void {
    const recordIds = this.#queue.splice(0).flatMap(({ state }) => state?.INSERT_RECORD_IDS ?? []);
    if (recordIds.length > 0) this.getSyncImpl()?.processExternalRequest({ recordIds });
  }

  async #begin(run: Run, state?: RunState): Promise<void> {
    await this.failedRuns.load();
    if (!this.isCurrent(run)) return;
    this.logger.info(`Sync started (${run.type}) at ${run.startedAt.toISOString()}`);
    this.dispatchEvent("SYNC_STARTED", this);
    trackProgress(this, this.#dispatcher!, run.groups);
    run.phase = "running";
    this.#startNextGroup(run, state ?? {});
  }

  #startNextGroup(run: Run, state: RunState): void {
    run.group = run.groups.shift() ?? [];
    const runner = new SyncEventCollection(this, {
      state,
      requestId: this.getRequestId(),
      eventGroup: run.group,
      onCompleted: (lastStep?: SyncStep) => this.#onGroupCompleted(run, lastStep),
    });
    run.runner = runner;
    this.logger.info(`Triggering sync events: ${run.group}`);
    this.setState("LAST_FAILED_REQUEST_IDS", this.failedRuns.ids);
    this.setState("SYNC_START_TIME", DatetimeUtil.getCurrentDatetimeGMT(DatetimeUtil.getSaveFormat("datetime")));
    runner.triggerAll();
    if (run.phase === "paused") runner.pauseAll();
  }

  #onGroupCompleted(run: Run, lastStep?: SyncStep): void {
    if (!this.isCurrent(run) || hasEnded(run)) return;
    const isLost = this.getState("FAILED") && (isConfigSync(run.type) || isDataPurge(run.type));
    if (run.groups.length > 0 && !isLost) this.#startNextGroup(run, this.getState());
    else void this.#complete(run, lastStep);
  }

  /** Has the last step replace the live tables with the downloaded ones, unless the run has failed. */
  async #complete(run: Run, lastStep?: SyncStep): Promise<void> {
    try {
      if (lastStep && !this.getState("FAILED")) await cleanUp(lastStep);
    } catch (error) {
      this.logger.error(error);
      this.setState("FAILED", true);
      this.setState("ERROR_MESSAGE", this.getState("ERROR_MESSAGE") ?? String(error));
    }
    if (this.isCurrent(run)) this.__finalizeSync();
  }

  #rememberFailure(isConnectionFailure: boolean): void {
    this.setLastFailedSyncType(isConnectionFailure);
    this.setLastFailedRequestId(isConnectionFailure);
  }
}

/** Steps of other modules may have a clean-up of their own, which calls back if it has a parameter for that. */
function cleanUp(step: SyncStep): Promise<void> {
  return step.cleanUp.length > 0 ? askMember(step, step.cleanUp) : step.cleanUp();
}

function hasEnded({ phase }: Run): boolean {
  return phase === "finishing" || phase === "over";
}

interface Application extends AbstractApplication {
  getSyncImpl?(): SyncImpl | undefined;
}

KLOR.Package("com.tarvonel.client.sync.impl").Class("SyncService", SyncService);
