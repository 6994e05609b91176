import { Event } from "#lib/api";
import { KLOR, withFallback } from "#lib/utils";
import { syncManager, View } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import { ConnectionWatch } from "#modules/com.tarvonel.client.dpxconsole/src/utils";
import { request } from "#modules/com.tarvonel.client.mvc/src/api";
import { Cache } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/cache";
import { findConnection } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/colleagues";
import { takeBackInExplorer } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/explorer-copies";
import type { StepProgress } from "#modules/com.tarvonel.client.sync/src/api";
import { isConfigurationOld } from "#modules/com.tarvonel.client.sync/src/synchronizer/configuration-age";
import { ProgressBox } from "#modules/com.tarvonel.client.sync/src/synchronizer/progress-box";
import { LOCATION_CONSENT } from "#modules/com.tarvonel.client.sync/src/synchronizer/sync-settings";
import type { DeliveryEngineImpl } from "#modules/com.tarvonel.client.toolspages/src/engine";
import {
  completeLogRow,
  convertErrorMessageTimezone,
  formatErrorTime,
  isLocationOn,
  mayInterruptSync,
  refreshSoon,
  showConsent,
  startInTurn,
  storeConsent,
  storeOutcome,
} from "#modules/com.tarvonel.client.toolspages/src/screens";
import type { KLORNavContainer } from "#modules/com.tarvonel.client.ui.components.modern/src/navigation";
import { translate, translateWords } from "#toolkit/core/texts";
import { byId, type CheckField, type Component, define } from "#toolkit/toolkit";
import { openConflict } from "../api/conflict-resolve-box.ts";
import { conflictsTitle } from "../conflicts/conflict-list-view.ts";
import { showApiKey } from "./api-key.ts";
import { LOCATION_OFF, type ToolActions, toolPanels } from "./panels.ts";
import {
  confirmConfigSync,
  confirmDataSync,
  confirmPurge,
  confirmReset,
  confirmRetry,
  confirmSignOut,
  confirmUpdate,
} from "./questions.ts";
import { StatusArea } from "./status-area.ts";

type SyncType = Parameters<ToolActions["startSync"]>[0];

const ACTIONS = [
  "dataSyncButton",
  "configSyncButton",
  "purgeSyncButton",
  "signOutButton",
  "resetAppButton",
  "srSyncButton",
];

/** The tools: every sync with its state, conflicts, reset, about, location consent and sign-out. */
export class HomeView extends View implements ToolActions {
  /** The progress of a configuration sync or purge. The console hides it while it asks a question. */
  msgbox: Component | null = null;
  readonly convertErrorMessageTimezone = convertErrorMessageTimezone;
  readonly formatErrorTime = formatErrorTime;
  readonly locationTrackingSetting = storeConsent;
  #progress?: ProgressBox;
  readonly #watch = new ConnectionWatch((isOnline) => this.#onConnection(isOnline));
  #sections?: KLORNavContainer;
  #status?: StatusArea;
  #isOnline = true;
  /** Whether the technician is being asked about a start. The buttons stay disabled until they answer. */
  #isDeciding = false;
  /** Whether the run that is about to stop has succeeded. */
  #hasSucceeded = false;

  override initialize(): void {
    super.initialize();
    const manager = syncManager();
    this.bind(manager, "SYNC_STARTED", () => this.#onSyncStarted());
    this.bind(manager, "SYNC_COMPLETED", () => {
      this.#hasSucceeded = true;
    });
    this.bind(manager, "SYNC_STOPPED", ({ data }: Event<{ syncType?: string }>) => this.#onSyncStopped(data?.syncType));
    this.bind(manager, "SYNC_CONNECTION_ERROR_DIALOG_CANCEL", () => this.#onCanceled());
    this.bind(manager, "SYNC_PROGRESS_IMPL", ({ data }: Event<StepProgress & { eventName?: string }>) =>
      this.#progress?.showProgress(data ?? {}),
    );
    this.bind(manager, "SYNC_EVENT_REQUEST_COMPLETED_IMPL", completeLogRow);
    this.bind(manager, "SYNC_ATTACHMENTS_STOPPED", () => this.onShow());
    // the technician may come from the explorer's window, which is still storing what they have typed there
    const showExplorer = () => void this.#status?.showExplorer();
    window.addEventListener("focus", () => refreshSoon(this, showExplorer), { signal: this.__lifetime });
  }

  override ready(): void {
    const title = translate("IPAD006_TAG217", "Tools");
    this.setViewInfo({ windowTitle: title, backText: title, subTitle: "", hideContextMenu: true });
    void this.#buildPanels();
  }

  async #buildPanels(): Promise<void> {
    const isLaptop = KLOR.getClient().isLaptop();
    const engine = this.deliveryEngine as DeliveryEngineImpl;
    const access = await withFallback(request(engine, "TOOLSPAGES.ALLOW_API_ACCESS", {}), () => false);
    if (this.isDestroyed) return;
    this.#sections?.destroy();
    this.#sections = this.add<KLORNavContainer>({
      xtype: "klor.navcontainer",
      itemId: "toolsPanel",
      flex: 1,
      items: toolPanels(isLaptop, access === "true", this.#actions),
    });
    this.#status = new StatusArea(this, this.#sections);
    if (isLaptop) void this.#showLocationState();
    this.onShow();
    this.__takeKeyboard(); // the previous panels had the keyboard focus
  }

  /** Arrow functions, since the buttons call them without the view as `this`. */
  get #actions(): ToolActions {
    return {
      startSync: (type) => void this.startSync(type),
      __resolveConflict: () => void this.__resolveConflict(),
      signOut: () => void this.signOut(),
      __viewApiKey: () => void this.__viewApiKey(),
    };
  }

  override onShow(): void {
    if (!this.#status || this.isHidden()) return;
    if (syncManager().getIsRunning()) this.disableButtons();
    this.#status.refresh();
    this.getProgramInformation();
    this.runConnectivityMonitor();
  }

  runConnectivityMonitor(): void {
    if (!this.isDestroyed) this.#watch.start(); // a destroyed view would never stop it
  }

  /** Updates the information about the application and its user. */
  getProgramInformation(): void {
    void this.#status?.showAbout();
  }

  override onHide(): void {
    this.#watch.stop();
  }

  /** Called again and again while the tools are shown. */
  #onConnection(isOnline: boolean): void {
    this.#status?.followExplorer();
    if (isOnline !== this.#isOnline) {
      this.#isOnline = isOnline;
      // explains why the buttons are disabled
      this.setViewInfo({ subTitle: isOnline ? "" : translateWords("No Connectivity") });
    }
    if (!isOnline || syncManager().getIsRunning()) this.disableButtons();
    else this.enableButtons();
  }

  disableButtons(): void {
    for (const id of ACTIONS) this.down(`#${id}`)?.disable();
  }

  enableButtons(): void {
    if (this.#isDeciding) return;
    for (const id of ACTIONS) this.down(`#${id}`)?.enable();
  }

  async startSync(type: SyncType): Promise<void> {
    return this.#decide(() => this.#start(type));
  }

  /**
   * Disables the buttons until it is clear whether something starts, so that a second tap doesn't ask the same question again.
   */
  async #decide(start: () => Promise<boolean>): Promise<void> {
    this.#isDeciding = true;
    this.disableButtons();
    let hasStarted = false;
    try {
      hasStarted = await start();
    } finally {
      this.#isDeciding = false;
      if (!hasStarted) {
        this.enableButtons();
        this.__takeKeyboard(); // the pressed button lost the focus when it was disabled
      }
    }
  }

  #start(type: SyncType): Promise<boolean> {
    if (type === "CONFIG") return this.#startConfigSync();
    if (type === "PURGE") return this.#startPurge();
    if (type === "INITIAL") return this.#startReset();
    return this.#startDataSync(type === "REPORTS");
  }

  async #perform(type: string): Promise<void> {
    this.#hasSucceeded = false;
    await this.__application.getSyncImpl()?.performSync?.(type);
  }

  async #startDataSync(isForReports: boolean): Promise<boolean> {
    if (!(await confirmDataSync(isForReports))) return false;
    if (!isForReports) {
      this.__application.enableProgressBar();
      byId("syncMenuProgress")?.show();
    }
    this.down("#dataSyncResolveButton")?.hide();
    void this.#perform("ONECALLSYNC");
    return true;
  }

  async #startConfigSync(): Promise<boolean> {
    const isConfirmed = await confirmConfigSync();
    if (isConfirmed) void this.#startBoxed("CONFIG");
    return isConfirmed;
  }

  async #startPurge(): Promise<boolean> {
    const isOld = await this.#waitForServer(async () =>
      (await findConnection()) ? isConfigurationOld(syncManager()) : undefined,
    );
    if (!this.__isCurrent) return false;
    if (isOld === undefined) {
      storeOutcome("PURGE", "No Connectivity");
      refreshSoon(this);
      return false;
    }
    if (isOld) return this.#offerConfigSync();
    const itemId = "toolsSyncWindowPurge";
    if (this.__application.checkForMessageId(itemId)) return false;
    const isConfirmed = await confirmPurge(itemId);
    if (isConfirmed) void this.#startBoxed("PURGE");
    return isConfirmed;
  }

  /** Covers the screen while the server is being asked. */
  async #wait<Answer>(work: () => Promise<Answer>): Promise<Answer> {
    this.blockApplication();
    try {
      return await work();
    } finally {
      this.unblockApplication();
    }
  }

  async #offerConfigSync(): Promise<boolean> {
    this.__application.getSyncImpl()?.stopSync?.();
    const itemId = "configOutOfDateWindow";
    if (this.__application.checkForMessageId(itemId)) return false;
    const isConfirmed = await confirmUpdate(itemId);
    if (isConfirmed) void this.#startBoxed("CONFIG");
    else {
      await Cache.writeToDBCache("IS_CONFIG_SYNC_DUE", "true");
      await this.#status?.showBadges();
    }
    return isConfirmed;
  }

  async #startReset(): Promise<boolean> {
    if (!(await confirmReset(this.__application))) return false;
    if (!(await this.#waitForServer(async () => (await findConnection()) || undefined))) return false;
    if (!this.__isCurrent) return false;
    await takeBackInExplorer();
    await this.#perform("INITIAL"); // a sync that ends before doesn't concern the screen of the reset
    this.goToResetSyncPage();
    return true;
  }

  goToResetSyncPage(): void {
    this.changeView({
      view: "resetapp",
      windowTitle: translateWords("Welcome to Tarvonel Field Service"),
      disableNavMenu: true,
      backText: null,
      hideBackButton: true,
    });
  }

  /** Asks until there is an answer, or until the technician gives up. */
  async #waitForServer<Answer>(ask: () => Promise<Answer | undefined>): Promise<Answer | undefined> {
    for (;;) {
      const answer = await this.#wait(ask);
      if (answer !== undefined || !this.__isCurrent) return answer;
      if (await confirmRetry()) continue;
      this.__application.getSyncImpl()?.connectionErrorCancel();
      return undefined;
    }
  }

  async #startBoxed(type: "CONFIG" | "PURGE"): Promise<void> {
    const start = async () => {
      this.#openProgress(type);
      await this.#perform(type);
      // another sync may have ended just before, and has closed the box
      if (syncManager().getSyncType() === type) this.#openProgress(type);
      this.#progress?.showProgress({});
    };
    await startInTurn(this, type, start, () => this.#closeProgress());
  }

  #openProgress(type: "CONFIG" | "PURGE"): void {
    if (this.msgbox) return;
    this.#progress = new ProgressBox(type, () => this.onCancel());
    this.msgbox = this.#progress.component;
  }

  #closeProgress(): void {
    this.msgbox?.destroy();
    this.msgbox = null;
    this.#progress = undefined;
  }

  /** Cancels the sync whose progress is shown. */
  onCancel(): void {
    const type = this.#progress?.type;
    if (!type) return;
    this.enableButtons();
    this.#closeProgress();
    storeOutcome(type, translateWords("Canceled"));
    syncManager().setLastFailedRequestId(false, true);
    this.__application.getSyncImpl()?.stopSync?.();
    refreshSoon(this); // if the sync was still looking for a connection, no event says that it has stopped
  }

  #onSyncStarted(): void {
    this.disableButtons();
    const manager = syncManager();
    const type = manager.getSyncType();
    if (manager.isDataSync(type)) this.#status?.showDataTitle(true);
  }

  #onSyncStopped(type?: string): void {
    this.enableButtons();
    this.#status?.showDataTitle(false);
    this.#closeProgress();
    const hasSucceeded = this.#hasSucceeded;
    this.#hasSucceeded = false;
    if (hasSucceeded && (type === "PURGE" || type === "CONFIG")) this.#announceEnd(type);
    if (type === "CONFIG") refreshSoon(this, () => this.ready());
    else refreshSoon(this);
  }

  #announceEnd(type: "PURGE" | "CONFIG"): void {
    void Cache.writeToDBCache(type === "PURGE" ? "IS_DATA_PURGE_DUE" : "IS_CONFIG_SYNC_DUE", "false");
    const itemId = "comSyncWindow";
    if (!KLOR.getClient().isLaptop() || this.__application.checkForMessageId(itemId)) return;
    const text = translateWords(type === "PURGE" ? "Purge data complete" : "Config sync complete");
    KLOR.Msg.alert({ itemId, text });
  }

  #onCanceled(): void {
    this.enableButtons();
    this.#closeProgress();
    refreshSoon(this);
  }

  goToSyncConflictPage(): void {
    const windowTitle = conflictsTitle(this.#status?.conflicts ?? 0);
    this.changeView({ view: "syncconflict", windowTitle, disableNavMenu: false });
  }

  async __resolveConflict(): Promise<void> {
    if ((this.#status?.conflicts ?? 0) > 1) return this.goToSyncConflictPage();
    this.blockApplication();
    syncManager().getDetailedSyncConflicts(([first]) => {
      this.unblockApplication();
      if (first) openConflict(first, { applyHandler: () => this.onShow() });
    });
  }

  /** Shows the stored consent at once: the device may take a minute to say whether location is available. */
  async #showLocationState(): Promise<void> {
    const box = () => this.down<CheckField>("#locationTrackingCheckBox");
    showConsent(box(), (await Cache.readFromDBCache(LOCATION_CONSENT)) === "ALLOW");
    if (await isLocationOn()) return;
    void Cache.writeToDBCache(LOCATION_CONSENT, "DONTALLOW");
    this.down("#locationTrackingText")?.setHtml(translateWords(LOCATION_OFF));
    showConsent(box(), false);
    box()?.disable();
  }

  async signOut(): Promise<void> {
    return this.#decide(async () => {
      const { __application: application } = this;
      if (!(await mayInterruptSync()) || !(await confirmSignOut(application))) return false;
      application.triggerEvent(new Event("DPXCONSOLE.SIGNOUT", application, { request: {} }));
      return true;
    });
  }

  async __viewApiKey(): Promise<void> {
    const button = this.down("#apiKeyButton");
    button?.disable();
    await showApiKey();
    button?.enable();
    this.__takeKeyboard();
  }

  override destroy(): void {
    this.#watch.stop();
    this.#closeProgress();
    super.destroy();
  }
}

define("com.tarvonel.client.toolspages.ui.largemodern.homeview.HomeView", "dpx.tools.home", HomeView);
