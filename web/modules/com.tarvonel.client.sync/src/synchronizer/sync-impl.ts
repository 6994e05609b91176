import type { EventDispatcher } from "#lib/api";
import { DatetimeUtil } from "#lib/datetimeutils";
import { KLOR } from "#lib/utils";
import { Cache, type UserInfo } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { translate, translateWords } from "#toolkit/core/texts";
import type { ExternalAnswer, RequestState, RunState, SyncType } from "../api.ts";
import { SyncEvent } from "../sync-manager/events.ts";
import type { SyncService } from "../sync-manager/sync-service.ts";
import { withoutSecrets } from "../sync-step/secrets.ts";
import { askServer } from "../utils/requests.ts";
import { storedType } from "../utils/sync-types.ts";
import { BackgroundSyncs, type Console } from "./background-syncs.ts";
import { ConnectivityMonitor } from "./connectivity-monitor.ts";
import { readDeviceContents } from "./device-contents.ts";
import { ExplorerMessages } from "./explorer-messages.ts";
import { type FailedRun, messagesOf } from "./failure-messages.ts";
import { InformedSync, type LastSync } from "./informed-sync.ts";
import { type BoxedSync, ProgressBox } from "./progress-box.ts";
import { type ScheduledType, SyncSchedule } from "./schedule.ts";

/** Marks a run that the schedule has started, and not the technician. */
export interface ScheduleInfo {
  syncType: SyncType;
  scheduledTime?: Date;
}

/** A run that somebody asks for. */
interface Wish {
  type: SyncType;
  scheduleInfo?: ScheduleInfo;
  state?: RunState;
  isBoxed?: true;
}

/** The events of a run that the synchronizer fires again for screens, with "_IMPL" added to the name. */
const REPEATED = [
  "SYNC_INFO",
  "SYNC_ERROR",
  "SYNC_FAILED",
  "SYNC_STARTED",
  "SYNC_PROGRESS",
  "SYNC_COMPLETED",
  "SYNC_GROUP_STARTED",
  "SYNC_GROUP_COMPLETED",
  "SYNC_EVENT_STARTED",
  "SYNC_EVENT_COMPLETED",
  "SYNC_EVENT_REQUEST_STARTED",
  "SYNC_EVENT_REQUEST_COMPLETED",
  "SYNC_EVENT_CONNECTION_WARNING",
  "SYNC_ATTACHMENTS_STARTED",
  "SYNC_ATTACHMENTS_STOPPED",
  "SYNC_ATTACHMENTS_COMPLETED",
] as const;

const WITHOUT_CONNECTION: SyncType[] = ["LOCATION", "CONFIG_SYNC_REMINDER"];
const UNREADABLE =
  "The data on this device cannot be read at the moment. Nothing is lost. Please make sure that the device has free space, and try again. Restart it if this message comes back.";

/**
 * The console starts every sync through this class. It decides what the device needs at the start, starts and watches runs,
 * and asks the technician if it can't decide. It shares its listeners with the console and the sync manager.
 */
export class SyncImpl extends InformedSync {
  readonly #monitor = new ConnectivityMonitor(this);
  readonly #schedule = new SyncSchedule(this);
  readonly #background: BackgroundSyncs;
  /**
   * The run that couldn't begin without a connection, or that failed while the console was waiting for it. "Retry" begins it
   * again.
   */
  #unfulfilled?: Wish;
  #retry?: ReturnType<typeof setTimeout>;
  /** Whether something was saved during the run in progress. That run may miss it, so another one follows. */
  #hasNewSave = false;
  /** Whether the console waits for this run before it opens. */
  #isStarting = false;
  #box?: ProgressBox;

  constructor(private readonly console: Console) {
    super();
    this.#background = new BackgroundSyncs(this, this.#schedule, console);
    // also for runs that other modules have started: without a connection, they would stay paused for ever
    this.bind("SYNC_STARTED", () => this.startConnectivityMonitor(true));
    this.bind("SYNC_CONNECTION_LOSS", () => this.#monitor.doubt());
    this.bind("SYNC_COMPLETED", () => this.#sendNewSave());
    this.bind("SYNC_STOPPED", () => this.#leaveRun());
  }

  override run(): void {
    new ExplorerMessages(this, this.console);
    void this.validateSyncState();
    this.bindPopUpEvents();
  }

  /** Decides which sync the device needs before the console can open, if any. */
  async validateSyncState(): Promise<void> {
    this.logger.info("Verifying current user, please wait...");
    const validate = () => this.getSyncManager().validateLocalMetadata();
    const [isConnected, contents] = await Promise.all([
      this.checkConnectivity(),
      readDeviceContents(validate).catch((error) => this.logger.error(error)),
    ]);
    this.#isStarting = !contents;
    if (!contents) return this.#tellUnreadable();

    const { time, owner, login, hasUnsentWork } = contents;
    // the first validation has created tables that an update has brought. Without a connection their contents can wait
    const isValid = contents.isValid || (!isConnected && (await validate().catch(() => false)));
    const user = this.ownedBy(login, owner);
    if (isConnected && user && !(await hasProfile(user))) return this.showProfileError();
    this.logger.info(withoutSecrets(`Current user: ${JSON.stringify(user ?? false)}`));
    this.logger.info(`Last sync time: ${JSON.stringify(time ?? false)}`);
    this.logger.info(`Metadata validity: ${isValid}`);
    this.logger.info(`Connectivity status: ${isConnected}`);

    if (time && user && isValid) {
      this.#finishStart({ time, user });
    } else if ((time && user) || (hasUnsentWork && (user || !owner))) {
      // unlike a first sync, this one leaves records and unsent work as they are
      this.#isStarting = true;
      void this.performSync("CONFIG");
    } else if (isConnected) {
      this.#startFirstSync();
    } else {
      this.showConnectionError("INITIAL", true);
    }
  }

  /** Tries the first sync again after a start without a connection. */
  async performPreInitialSync(): Promise<void> {
    if (await this.checkConnectivity()) this.#startFirstSync();
    else this.showConnectionError("INITIAL", true);
  }

  setRunningInital(isStarting: boolean): void {
    this.#isStarting = isStarting;
  }

  getScheduledSyncTime(type: string): Date | undefined {
    return this.#schedule.timeOf(type);
  }

  async refreshScheduledSyncTimes(callback?: () => void): Promise<void> {
    await this.#schedule.load();
    callback?.call(this);
  }

  async resetScheduledSyncTime({ syncType, callback }: { syncType: ScheduledType; callback?(): void }): Promise<void> {
    await this.#schedule.reset(syncType);
    callback?.();
  }

  resetScheduledSyncTimes(): void {
    void this.#schedule.resetAll();
  }

  scheduleBackgroundSync(): void {
    this.#background.run();
  }

  async triggerScheduledBackgroundSync(type: ScheduledType): Promise<void> {
    await this.#background.start(type);
  }

  __triggerConfigSyncReminder(): void {
    this.#background.remindOfConfiguration();
  }

  updateBadgeToolsNavIcon(): void {
    this.console.getRoot?.()?.showConflicts?.();
  }

  isPopUpDisplayed(itemId: string): boolean {
    return ["toolsSyncWindow", itemId].some((id) => this.console.checkForMessageId?.(id));
  }

  /** Starts a run, if there is a connection and the manager allows it. */
  async performSync(type: SyncType, scheduleInfo?: ScheduleInfo, state?: RunState): Promise<void> {
    return this.#begin({ type, scheduleInfo, state });
  }

  /** Starts a run during which a progress box covers the application. */
  async performBoxed(type: BoxedSync, scheduleInfo?: ScheduleInfo): Promise<void> {
    return this.#begin({ type, scheduleInfo, isBoxed: true });
  }

  /** Called by the button of a progress box. */
  onCancel(): void {
    if (this.getSyncType() === "PURGE") void this.#storeOutcome("PURGE", translateWords("Canceled"));
    this.stopSync();
  }

  /**
   * Operations, also those of offices' own modules, call this before they write what the technician has changed. There is
   * nothing to prepare here, but an office's own synchronizer may do so.
   */
  onSaveStarted(): void {}

  /** Operations call this when the changes are written. */
  onSaveCompleted(): void {
    this.performAggressiveSync();
  }

  performAggressiveSync(): void {
    if (!this.getSyncSettingValue("ENABLE_AGGRESSIVE")) return;
    if (this.isSyncRunning()) this.#hasNewSave = true;
    else void this.performSync("AGGRESSIVE");
  }

  processExternalRequest({ recordIds }: { recordIds: string[] }): void {
    void this.performSync("INSERT_LOCAL_RECORDS", undefined, { INSERT_RECORD_IDS: recordIds });
  }

  handleExternalResponse(answer: ExternalAnswer): void {
    this.getSyncManager().dispatchEvent("INSERT_LOCAL_RECORDS_RESPONSE", answer);
  }

  stopSync(): void {
    clearTimeout(this.#retry); // a retry may be about to begin
    this.getSyncManager().stopSync();
    this.#cleanUp();
    this.#sendNewSave();
  }

  async resumeSync(): Promise<void> {
    if (!(await this.checkConnectivity())) {
      return this.#wouldInterrupt() ? this.#abandonQuietly() : this.showConnectionError();
    }
    if (this.isSyncRunning()) this.startConnectivityMonitor();
    this.getSyncManager().resumeSync();
  }

  startConnectivityMonitor(isBackground = false): void {
    this.#monitor.start(isBackground);
  }

  stopConnectivityMonitor(): void {
    this.#monitor.stop();
  }

  onConnectionFound(): void {
    this.getSyncManager().resumeSync();
  }

  onConnectionLost(isBackground: boolean): void {
    this.#pauseOrAbandon(isBackground, () => this.showConnectionError());
  }

  /** The technician tries again: the run in progress goes on, or the one that could not begin does so now. */
  override connectionErrorRetry(syncType?: SyncType): void {
    const isOther = syncType && syncType !== this.#unfulfilled?.type;
    const wish = isOther ? { type: syncType } : this.#unfulfilled;
    this.#retry = setTimeout(() => {
      if (this.isSyncRunning()) {
        this.#unfulfilled = undefined; // another run has begun meanwhile, and from now on questions are about that one
        void this.resumeSync();
      } else if (wish) void this.#begin(wish);
    }, 1000);
  }

  override connectionErrorCancel(): void {
    const wish = this.#unfulfilled;
    if (wish && !this.#isStarting) {
      this.#unfulfilled = undefined;
      void this.#storeOutcome(wish.type, "No Connectivity");
      this.#fire("SYNC_CONNECTION_ERROR_DIALOG_CANCEL");
      if (!this.isSyncRunning()) return;
      // a run that has begun meanwhile goes on in the background: if it finds no connection either, nobody is asked again
      this.startConnectivityMonitor(true);
      this.getSyncManager().resumeSync();
    } else {
      this.#abandonRun();
    }
  }

  /**
   * Begins a failed start again, with the same kind of sync, since another kind might cost unsent work. If the device couldn't
   * be read, reloads the page, because the container can then deal with damaged data first.
   */
  override failedErrorRetry(): void {
    const wish = this.#unfulfilled;
    if (!this.#isStarting) {
      this.stopSync();
      return;
    }
    this.stopConnectivityMonitor();
    this.getSyncManager().stopSync();
    setTimeout(() => void (wish ? this.#begin(wish) : KLOR.reloadPage()), 500);
  }

  override failedErrorContinue(): void {
    this.stopSync();
  }

  showConnectionError(syncType?: SyncType, initialConn = false): void {
    this.#ask("SYNC_CONNECTION_ERROR_DIALOG", { syncType: this.#currentType ?? syncType, initialConn });
  }

  showConnectionWarning(syncType?: SyncType): void {
    this.#ask("SYNC_CONNECTION_WARNING_DIALOG", { syncType: this.#currentType ?? syncType });
  }

  /** The event is that of the run that has failed. */
  showOnFailedError(allowRetry: boolean, allowContinue: boolean, event?: { data?: FailedRun } | null): void {
    const messages = messagesOf(event?.data ?? {});
    this.#ask("SYNC_FAILED_DIALOG", { syncType: this.#currentType, ...messages, allowRetry, allowContinue });
  }

  showProfileError(): void {
    this.#ask("SYNC_PROFILE_ERROR_DIALOG", { syncType: this.#currentType });
  }

  #tellUnreadable(): void {
    const [title, text] = [translate("IPAD022_TAG003", "Error"), translateWords(UNREADABLE)];
    this.#ask("SYNC_FAILED_DIALOG", { title, text, allowRetry: true, allowContinue: false });
  }

  #startFirstSync(): void {
    this.getSyncManager().beforeFirstRun(() => {
      this.#isStarting = true;
      void this.performSync("INITIAL");
    });
  }

  /** Lets the console open. */
  #finishStart(lastSync: LastSync): void {
    this.#fire("SYNC_FINISHED_INITIALIZING", { lastSync, runningInitial: this.#isStarting });
    void this.refreshSyncSettingValues()
      .then(() => this.refreshScheduledSyncTimes())
      .then(() => this.scheduleBackgroundSync());
  }

  /** The type of the run in progress, or of the one that the technician is being asked about. */
  get #currentType(): SyncType | undefined {
    return this.getSyncType() ?? this.#unfulfilled?.type;
  }

  /** Starts a run, if there is a connection and no other run is in the way. */
  async #begin(wish: Wish): Promise<void> {
    const { type, scheduleInfo, state, isBoxed } = wish;
    const isConnected = await this.checkConnectivity();
    if (scheduleInfo && this.isSyncRunning()) {
      this.logger.info(`Scheduled Sync: ${this.getSyncType()} is running`);
    } else if (isConnected || WITHOUT_CONNECTION.includes(type)) {
      if (this.#unfulfilled?.type === type) this.#unfulfilled = undefined;
      const run = this.getSyncManager().startSync({ type, state, scheduleInfo });
      if (!run) return;
      // the technician hasn't asked for a sync that follows a save: if it fails, the next one sends the same
      this.startConnectivityMonitor(Boolean(scheduleInfo) || type === "AGGRESSIVE");
      if (isBoxed) this.#box = new ProgressBox(type as BoxedSync, () => this.onCancel());
      this.#listenTo(run);
    } else if (scheduleInfo) {
      this.logger.info("Scheduled Sync: No connectivity");
      await this.#storeOutcome(type, "No Connectivity");
      this.getSyncManager().dispatchEvent("SYNC_STOPPED");
    } else if (type !== "AGGRESSIVE") {
      this.#unfulfilled = wish;
      if (!this.#wouldInterrupt(type)) return this.showConnectionError(type);
      this.connectionErrorCancel();
      this.#mentionFailure();
    }
  }

  /** Pauses the run until the technician has answered. Gives it up if they haven't asked for it, or if they are typing. */
  #pauseOrAbandon(isBackground: boolean, ask: () => void): void {
    if (isBackground && !this.isDataPurgeRunning()) {
      this.#abandonRun();
    } else if (this.#wouldInterrupt()) {
      this.#abandonQuietly();
    } else {
      ask();
      this.getSyncManager().pauseSync();
    }
  }

  /** Gives up the run, since there is no connection. */
  #abandonRun(): void {
    this.stopConnectivityMonitor();
    const type = this.#currentType;
    if (!type) return;
    this.#unfulfilled = undefined;
    this.getSyncManager().stopSync(true);
    void this.#storeOutcome(type, "No Connectivity");
    this.#cleanUp();
    this.#fire("SYNC_CONNECTION_ERROR_DIALOG_CANCEL");
  }

  /** Whether a dialog would take the focus from a technician who is typing during the sync. If so, a notice has to do. */
  #wouldInterrupt(type = this.getSyncType()): boolean {
    const manager = this.getSyncManager();
    return this.isTyping() && !manager.isConfigSync(type) && !manager.isDataPurge(type);
  }

  /** Gives up the run, and only mentions it: the next sync sends the same. */
  #abandonQuietly(): void {
    this.#abandonRun();
    this.#mentionFailure();
  }

  #mentionFailure(): void {
    KLOR.Msg.toast({ text: translate("IPAD018_TAG020", "Synchronization failed") });
  }

  #listenTo(run: EventDispatcher): void {
    for (const name of REPEATED) {
      run.bind(
        name,
        ({ data }: SyncEvent) => {
          this.#react(name, data);
          this.#fire(`${name}_IMPL`, data);
        },
        this,
      );
    }
  }

  #react(name: (typeof REPEATED)[number], data: unknown): void {
    switch (name) {
      case "SYNC_STARTED":
        Object.assign(data as SyncService, { runningInitial: this.#isStarting });
        break;
      case "SYNC_EVENT_REQUEST_COMPLETED":
        this.#onRequestCompleted(data as RequestState);
        break;
      case "SYNC_EVENT_CONNECTION_WARNING":
        this.#monitor.doubt(false);
        this.#pauseOrAbandon(this.#monitor.isBackground, () => this.showConnectionWarning());
        break;
      case "SYNC_PROGRESS":
        this.#box?.showProgress(data as object);
        break;
      case "SYNC_FAILED":
        this.#leaveRun();
        if (this.#isStarting) this.#unfulfilled = { type: this.getSyncType()! };
        if (this.#wouldInterrupt()) this.#mentionFailure();
        else this.showOnFailedError(this.#isStarting, !this.#isStarting, { data: data as FailedRun });
        break;
      case "SYNC_COMPLETED":
        this.#cleanUp();
        if (this.getSyncType() === "CONFIG") Cache.writeToDBCache("IS_CONFIG_SYNC_DUE", "false");
        if (this.getSyncType() === "PURGE") Cache.writeToDBCache("IS_DATA_PURGE_DUE", "false");
        this.getSyncManager().resetLastFailedSyncTypesStatus();
    }
  }

  #sendNewSave(): void {
    if (this.#hasNewSave) void this.performSync("AGGRESSIVE");
    this.#hasNewSave = false;
  }

  /** A request that was given up ends the run, unless the run can do without its answer. */
  #onRequestCompleted(request: RequestState): void {
    if (!request.error || request.canFail) return;
    const manager = this.getSyncManager();
    manager.setState("HTTP_FAILURES", [...(manager.getState("HTTP_FAILURES") ?? []), request]);
    manager.setState("FAILED", true);
    manager.pauseSync();
    manager.__finalizeSync();
  }

  /** Called when a run has ended or was given up. If the console has waited for it, it can open now. */
  #cleanUp(): void {
    this.#leaveRun();
    if (!this.#isStarting) return;
    this.#isStarting = false;
    void this.#openAfterSync();
  }

  async #openAfterSync(): Promise<void> {
    const user = await this.getLastSyncUser();
    if (user) return this.#finishStart({ user });
    this.logger.error("Unable to retrieve user info after initial sync");
    this.#isStarting = true;
    this.#tellUnreadable();
  }

  /** Stops watching the connection, and closes the progress box. */
  #leaveRun(): void {
    this.stopConnectivityMonitor();
    this.#box?.close();
    this.#box = undefined;
  }

  async #storeOutcome(type: SyncType, status: string): Promise<void> {
    const now = DatetimeUtil.getTimestampWithSaveFormat();
    await Promise.all([
      Cache.writeToDBCache(`SYNC_STATUS.${storedType(type)}`, status),
      Cache.writeToDBCache(`LAST_SYNC_TIME.${storedType(type)}`, now),
    ]);
  }

  /** Shows a dialog. The connection isn't watched until the technician has answered. */
  #ask(dialog: string, data: object): void {
    this.stopConnectivityMonitor();
    this.#fire(dialog, { ...data, runningInitial: this.#isStarting, msgbox: this.#box?.component });
  }

  #fire(type: string, data?: unknown): void {
    this.triggerEvent(new SyncEvent(type, this, data));
  }
}

/** Whether the technician has a profile. If the device knows of none, the office may have given them one since. */
async function hasProfile(user: UserInfo): Promise<boolean> {
  if (!("KlorProfileId" in user) || user["KlorProfileId"]) return true;
  const data = { eventType: "SFDC", eventName: "UserInfo" };
  try {
    return Boolean((await askServer<UserInfo>({ methodName: "getUserInfo", data }))["KlorProfileId"]);
  } catch {
    return true; // the application opens all the same, as it does without a connection
  }
}

KLOR.Package("com.tarvonel.client.sync.impl").Class("SyncImpl", SyncImpl);
