import { Event } from "#lib/api";
import { DatetimeUtil } from "#lib/datetimeutils";
import { escapeMarkup, KLOR, withFallback } from "#lib/utils";
import { syncManager, View } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import { ConnectionWatch, isConnected } from "#modules/com.tarvonel.client.dpxconsole/src/utils";
import { request } from "#modules/com.tarvonel.client.mvc/src/api";
import { Facade, type ServiceRequestError } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import { Cache } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/cache";
import { syncEnds } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/sync-end";
import type { StepProgress } from "#modules/com.tarvonel.client.sync/src/api";
import { isConfigurationOld } from "#modules/com.tarvonel.client.sync/src/synchronizer/configuration-age";
import { ProgressBox } from "#modules/com.tarvonel.client.sync/src/synchronizer/progress-box";
import { LOCATION_CONSENT } from "#modules/com.tarvonel.client.sync/src/synchronizer/sync-settings";
import type { DeliveryEngineImpl } from "#modules/com.tarvonel.client.toolspages/src/engine";
import {
  completeLogRow,
  confirm,
  convertErrorMessageTimezone,
  formatErrorTime,
  mayInterruptSync,
  SIGN_OUT,
  showConsent,
  storeConsent,
  tellOfWaitingChanges,
  warnOfUnsentChanges,
} from "#modules/com.tarvonel.client.toolspages/src/screens";
import type { KLORNavContainer } from "#modules/com.tarvonel.client.ui.components.modern/src/navigation";
import { translate, translateWords, WITHOUT_TAG } from "#toolkit/core/texts";
import { byId, type CheckField, type Component, define } from "#toolkit/toolkit";
import { openConflict } from "../api/conflict-resolve-box.ts";
import { conflictsTitle } from "../conflicts/conflict-list-view.ts";
import { LOCATION_OFF, type ToolActions, toolPanels } from "./panels.ts";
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
/** The sync manager finishes its own work first. */
const SETTLED = 1000;

/** The tools: every sync with its state, conflicts, reset, about, location consent and sign-out. */
export class HomeView extends View implements ToolActions {
  /** The progress of a configuration sync or purge. The console hides it while it asks something. */
  msgbox: Component | null = null;
  readonly convertErrorMessageTimezone = convertErrorMessageTimezone;
  readonly formatErrorTime = formatErrorTime;
  readonly locationTrackingSetting = storeConsent;
  #progress?: ProgressBox;
  readonly #watch = new ConnectionWatch((isOnline) => this.#onConnection(isOnline));
  #sections?: KLORNavContainer;
  #status?: StatusArea;
  #isOnline = true;
  /** A start is being decided: the buttons stay as they are. */
  #isDeciding = false;
  /** How the run that is about to stop has ended. */
  #hasSucceeded = false;

  protected override initialize(): void {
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
    this.takeKeyboard(); // the panels before had it
  }

  /** The buttons call these without the view. */
  get #actions(): ToolActions {
    return {
      startSync: (type) => void this.startSync(type),
      resolveConflict: () => void this.resolveConflict(),
      signOut: () => void this.signOut(),
      viewApiKey: () => void this.viewApiKey(),
    };
  }

  override onShow(): void {
    if (!this.#status || this.isHidden()) return;
    if (syncManager().getIsRunning()) this.disableButtons();
    this.#status.refresh();
    this.runConnectivityMonitor();
  }

  runConnectivityMonitor(): void {
    if (!this.isDestroyed) this.#watch.start(); // nobody would stop it
  }

  /** Reads anew what runs here, and who works with it. */
  getProgramInformation(): void {
    void this.#status?.showAbout();
  }

  override onHide(): void {
    this.#watch.stop();
  }

  #onConnection(isOnline: boolean): void {
    if (isOnline !== this.#isOnline) {
      this.#isOnline = isOnline;
      // else nobody knows why the buttons are grey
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

  /** Who has gone on to a record meanwhile may be typing there: what would close it doesn't begin any more. */
  get #isInView(): boolean {
    return this.application.getCurrentView() === this;
  }

  #refreshSoon(): void {
    setTimeout(() => this.isDestroyed || this.onShow(), SETTLED);
  }

  // Syncs

  startSync(type: SyncType): Promise<void> {
    return this.#decide(() => this.#start(type));
  }

  /** The buttons wait until it is clear whether something starts: a second tap asks nothing again. */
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
        this.takeKeyboard(); // disabled, the pressed button has lost it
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
    await this.application.getSyncImpl()?.performSync?.(type);
  }

  async #startDataSync(isForReports: boolean): Promise<boolean> {
    const goOn = "<br><br>You can continue to use the Tarvonel app during";
    const isConfirmed = await confirm({
      text: translateWords(
        isForReports
          ? `This will initiate a data sync.${goOn} this process.`
          : `Data Sync will retrieve the latest appointments, work orders and other information.${goOn} data sync.`,
      ),
      itemId: "toolsSyncWindow",
      confirm: { tag: isForReports ? "IPAD006_TAG202" : WITHOUT_TAG, text: "Start Sync" },
      remember: isForReports ? "SHOW_REPORTS_SYNC_CONFIRM" : "SHOW_DATA_SYNC_CONFIRM",
    });
    if (!isConfirmed) return false;
    if (!isForReports) {
      this.application.enableProgressBar();
      byId("syncMenuProgress")?.show();
    }
    this.down("#dataSyncResolveButton")?.hide();
    void this.#perform("ONECALLSYNC");
    return true;
  }

  async #startConfigSync(): Promise<boolean> {
    const isConfirmed = await confirm({
      text: translateWords("Sync Configuration? You will not be able to use the app during this process."),
      itemId: "toolsSyncWindow",
      confirm: { tag: "IPAD011_TAG002", text: "OK" },
      remember: "SHOW_CONFIG_SYNC_CONFIRM",
    });
    if (isConfirmed) void this.#performBoxed("CONFIG");
    return isConfirmed;
  }

  async #startPurge(): Promise<boolean> {
    const isOld = await this.#waitForServer(async () =>
      (await isConnected()) ? isConfigurationOld(syncManager()) : undefined,
    );
    if (!this.#isInView) return false;
    if (isOld === undefined) {
      this.#storeStatus("PURGE", "No Connectivity");
      this.#refreshSoon();
      return false;
    }
    if (isOld) return this.#offerConfigSync();
    if (this.application.checkForMessageId("toolsSyncWindowPurge")) return false;
    const isConfirmed = await confirm({
      text: translateWords("Purge Data? You will not be able to use the app during this process."),
      itemId: "toolsSyncWindowPurge",
      confirm: { tag: WITHOUT_TAG, text: "Start Purge" },
      remember: "SHOW_PURGE_DATA_CONFIRM",
    });
    if (isConfirmed) void this.#performBoxed("PURGE");
    return isConfirmed;
  }

  /** Says that something happens, as long as the server takes to answer. */
  async #wait<Answer>(work: () => Promise<Answer>): Promise<Answer> {
    this.blockApplication();
    try {
      return await work();
    } finally {
      this.unblockApplication();
    }
  }

  async #offerConfigSync(): Promise<boolean> {
    this.application.getSyncImpl()?.stopSync?.();
    const itemId = "configOutOfDateWindow";
    if (this.application.checkForMessageId(itemId)) return false;
    const text = translateWords("Configuration must be updated before you can purge data");
    const isConfirmed = await confirm({ text, itemId, confirm: { tag: WITHOUT_TAG, text: "Update" } });
    if (isConfirmed) void this.#performBoxed("CONFIG");
    else {
      await Cache.writeToDBCache("IS_CONFIG_SYNC_DUE", "true");
      await this.#status?.showBadges();
    }
    return isConfirmed;
  }

  async #startReset(): Promise<boolean> {
    const isConfirmed = await confirm({
      text: resetQuestion(await warnOfUnsentChanges(this.application)),
      itemId: "toolsSyncWindow",
      cancel: { tag: "IPAD006_TAG166", text: "No" },
      confirm: { tag: "IPAD006_TAG224", text: "Yes" },
      isFinal: true,
    });
    if (!isConfirmed || !(await this.#waitForServer(async () => (await isConnected()) || undefined))) return false;
    if (!this.#isInView) return false;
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

  /** Asks as long as there is no answer and the technician wants to try again. */
  async #waitForServer<Answer>(ask: () => Promise<Answer | undefined>): Promise<Answer | undefined> {
    for (;;) {
      const answer = await this.#wait(ask);
      if (answer !== undefined || !this.#isInView) return answer;
      const choice = await KLOR.Msg.alert({
        title: translate("IPAD011_TAG008", "Connection Error"),
        text: translateWords(
          "There is an issue with your connection to the server. Please try again later. If the problem persists, contact your system administrator.",
        ),
        buttons: [
          { text: translate("IPAD014_TAG024", "Cancel"), itemId: "Cancel" },
          { text: translate("IPAD018_TAG040", "Retry"), itemId: "OK", cls: "x-main-button" },
        ],
      });
      if (choice === "OK") continue;
      this.application.getSyncImpl()?.connectionErrorCancel();
      return undefined;
    }
  }

  /** If another sync has begun before the technician answered, this one follows it, unless they have left the screen. */
  async #performBoxed(type: "CONFIG" | "PURGE"): Promise<void> {
    this.#progress = new ProgressBox(type, () => this.onCancel());
    this.msgbox = this.#progress.component;
    await this.#perform(type);
    const manager = syncManager();
    if (!manager.getIsRunning() || manager.getSyncType() === type) return this.#progress?.showProgress({});
    this.#closeProgress();
    await syncEnds();
    if (this.#isInView) await this.#performBoxed(type);
  }

  #closeProgress(): void {
    this.msgbox?.destroy();
    this.msgbox = null;
    this.#progress = undefined;
  }

  /** Gives up the sync whose progress is shown. */
  onCancel(): void {
    const type = this.#progress?.type;
    if (!type) return;
    this.enableButtons();
    this.#closeProgress();
    this.#storeStatus(type, translateWords("Canceled"));
    syncManager().setLastFailedRequestId(false, true);
    this.application.getSyncImpl()?.stopSync?.();
    this.#refreshSoon(); // one that was still looking for a connection doesn't tell that it has stopped
  }

  #storeStatus(type: string, status: string): void {
    void Cache.writeToDBCache(`SYNC_STATUS.${type}`, status);
    void Cache.writeToDBCache(`LAST_SYNC_TIME.${type}`, DatetimeUtil.getTimestampWithSaveFormat());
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
    if (type === "CONFIG") setTimeout(() => this.isDestroyed || this.ready(), SETTLED);
    else this.#refreshSoon();
  }

  #announceEnd(type: "PURGE" | "CONFIG"): void {
    void Cache.writeToDBCache(type === "PURGE" ? "IS_DATA_PURGE_DUE" : "IS_CONFIG_SYNC_DUE", "false");
    const itemId = "comSyncWindow";
    if (!KLOR.getClient().isLaptop() || this.application.checkForMessageId(itemId)) return;
    const text = translateWords(type === "PURGE" ? "Purge data complete" : "Config sync complete");
    KLOR.Msg.alert({ itemId, text });
  }

  #onCanceled(): void {
    this.enableButtons();
    this.#closeProgress();
    this.#refreshSoon();
  }

  goToSyncConflictPage(): void {
    const windowTitle = conflictsTitle(this.#status?.conflicts ?? 0);
    this.changeView({ view: "syncconflict", windowTitle, disableNavMenu: false });
  }

  async resolveConflict(): Promise<void> {
    if ((this.#status?.conflicts ?? 0) > 1) return this.goToSyncConflictPage();
    this.blockApplication();
    syncManager().getDetailedSyncConflicts(([first]) => {
      this.unblockApplication();
      if (first) openConflict(first);
    });
  }

  // Location, session, key

  /** The consent stands there at once: the device may take a minute to say whether it lets itself be located. */
  async #showLocationState(): Promise<void> {
    const box = () => this.down<CheckField>("#locationTrackingCheckBox");
    showConsent(box(), (await Cache.readFromDBCache(LOCATION_CONSENT)) === "ALLOW");
    if (await isLocationOn()) return;
    void Cache.writeToDBCache(LOCATION_CONSENT, "DONTALLOW");
    this.down("#locationTrackingText")?.setHtml(translateWords(LOCATION_OFF));
    showConsent(box(), false);
    box()?.disable();
  }

  signOut(): Promise<void> {
    return this.#decide(async () => {
      if (!(await mayInterruptSync())) return false;
      const { application } = this;
      const waiting = await tellOfWaitingChanges(application);
      const usual = translateWords("You will need an internet connection to sign back in.");
      const text = [waiting, usual].filter(Boolean).join("<br><br>");
      const remember = waiting ? undefined : "SHOW_SIGN_OUT_CONFIRM"; // who has silenced the usual words hasn't read these
      if (!(await confirm({ text, confirm: SIGN_OUT, remember }))) return false;
      application.triggerEvent(new Event("DPXCONSOLE.SIGNOUT", application, { request: {} }));
      return true;
    });
  }

  /** Shows the key with which other programs read the data. It is kept nowhere. */
  async viewApiKey(): Promise<void> {
    const button = this.down("#apiKeyButton");
    button?.disable();
    try {
      const { data } = await Facade.createGenerateApiKeyRequest().execute();
      const buttons = [{ text: translateWords("Close and Copy to Clipboard"), itemId: "closeApiKeyBox" }];
      const text = escapeMarkup(String(data));
      const isWanted = await KLOR.Msg.alert({ title: translateWords("API Key"), text, buttons });
      if (isWanted) await navigator.clipboard.writeText(String(data));
    } catch {
      KLOR.getLoggingService().getLogger("TOOLS").warning("The key could not be shown or copied");
    } finally {
      button?.enable();
      this.takeKeyboard();
    }
  }

  override destroy(): void {
    this.#watch.stop();
    this.#closeProgress();
    super.destroy();
  }
}

/** A laptop that doesn't find out where it is, as in a cellar, may still be located later. */
async function isLocationOn(): Promise<boolean> {
  try {
    await Facade.createLocationTrackingRequest().execute();
    return true;
  } catch (error) {
    return (error as ServiceRequestError).response.permission === "Success";
  }
}

function resetQuestion(warning: string): string {
  return [
    translateWords(
      "Resetting the app will sign you out and delete all Tarvonel data on this device. This process cannot be undone.",
    ),
    warning,
    translateWords("Are you sure you want to do this?"),
  ]
    .filter(Boolean)
    .join("<br><br>");
}

define("com.tarvonel.client.toolspages.ui.largemodern.homeview.HomeView", "dpx.tools.home", HomeView);
