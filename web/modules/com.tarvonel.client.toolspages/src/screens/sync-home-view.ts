/*
 * Builds the screen that starts syncs and shows how the last run of each kind went. ready() makes
 * the cards from CARDS and the buttons, and leaves their layout to the subclass's __arrange();
 * onShow() then fills each card through setSyncDate(). A tap on a button goes through startSync(),
 * which asks a question before a long run and starts a data sync at once. The buttons' state and
 * the move to the progress page follow the sync manager's events, bound in initialize(), so a run
 * that was started elsewhere shows here too.
 */
import type { Event } from "#lib/api";
import { KLOR } from "#lib/utils";
import { syncManager, View } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import { Cache } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/cache";
import type { SyncImpl } from "#modules/com.tarvonel.client.sync/src/synchronizer/sync-impl";
import { translate, translateWords, WITHOUT_TAG } from "#toolkit/core/texts";
import type { Item } from "#toolkit/toolkit";
import { refreshSoon, startInTurn } from "./after-syncs.ts";
import { displayDate } from "./display-date.ts";
import { lastRunOf, type Outcome, type RunKind } from "./last-run.ts";
import { isLongRun, type LongRun, PROGRESS, QUESTIONS, type Text } from "./long-runs.ts";
import type { StatusCardOptions, SyncStatusCard } from "./status-card.ts";
import { warnOfUnsentChanges } from "./unsent-changes.ts";

/** `frequency` is the office's setting that says how often that kind of sync runs. */
const CARDS: [kind: RunKind, itemId: string, title: string, frequency: string][] = [
  ["DATA", "dataSyncStatus", "data sync", "Frequency of Master Data"],
  ["CONFIG", "configSyncStatus", "config sync", "Frequency of Application Changes"],
  ["PURGE", "purgeSyncStatus", "data purge", "Frequency of Application Changes"],
];
/**
 * Selectors of the buttons made in ready(). An itemId that is renamed there must change here as
 * well: a selector that finds nothing is skipped without an error, and its button would stay
 * enabled during a run.
 */
const BUTTONS = ["#data_button", "#config_button", "#purge_button", "#reset_button"];
/**
 * An outcome that is absent here gives an empty status in setSyncDate().
 */
const OUTCOMES: Partial<Record<Outcome, Text>> = {
  success: ["IPAD006_TAG205", "Success"],
  failure: ["IPAD006_TAG158", "Failure"],
  offline: [WITHOUT_TAG, "No Connectivity"],
  canceled: [WITHOUT_TAG, "Canceled"],
};
const CANCEL: Text = ["IPAD006_TAG140", "Cancel"];
const IN_PROGRESS: Text = ["IPAD018_TAG059", "In Progress"];
const CONFLICTS: Text = ["IPAD006_TAG134", "{{conflictCount}} Sync issues need your attention (view)"];

/** All syncs on one screen: three cards with the last run of each kind, and four buttons. */
export abstract class SyncHomeView extends View {
  /** The type of the data syncs that this screen starts. */
  protected abstract readonly __dataSync: "ONECALLSYNC" | "INCREMENTAL";
  readonly getDisplayDate = displayDate;

  override initialize(): void {
    super.initialize();
    const manager = syncManager();
    this.bind(manager, "SYNC_STARTED", () => this.#onSyncStarted());
    this.bind(manager, "SYNC_STOPPED", ({ data }: Event<{ syncType?: string }>) => this.#onSyncStopped(data?.syncType));
    // "CANCEL" is no sync type. #onSyncStopped() only tests that the text isn't empty, so this
    // enables the buttons and refreshes the screen.
    this.bind(manager, "SYNC_CONNECTION_ERROR_DIALOG_CANCEL", () => this.#onSyncStopped("CANCEL"));
  }

  protected get __synchronizer(): SyncImpl {
    return this.__application.getSyncImpl() as unknown as SyncImpl;
  }

  override ready(): void {
    const windowTitle = translate("IPAD006_TAG212", "Sync Status and Actions");
    this.setViewInfo({ windowTitle, backText: "Sync", subTitle: "", hideContextMenu: true });
    const button = (itemId: string, [tag, text]: Text, type: "DATA" | LongRun) =>
      ({ xtype: "klor.button", itemId, text: translate(tag, text), handler: () => void this.startSync(type) }) as Item;
    const cards = CARDS.map(([kind, itemId, title]) => ({
      xtype: "tools.sync.status",
      itemId,
      title: translateWords(title),
      hideSchedule: true,
      onStatusTap: kind === "DATA" ? () => this.goToSyncConflictPage() : undefined,
    }));
    const buttons = [
      button("data_button", ["IPAD006_TAG211", "Sync Data"], "DATA"),
      button("config_button", ["IPAD006_TAG207", "Sync Config"], "CONFIG"),
      button("purge_button", ["IPAD006_TAG173", "Purge Data"], "PURGE"),
      button("reset_button", ["IPAD006_TAG176", "Reset App"], "INITIAL"),
    ];
    this.add(this.__arrange(cards as (Item & StatusCardOptions)[], buttons));
  }

  /** Arranges the cards and the buttons. */
  protected abstract __arrange(cards: (Item & StatusCardOptions)[], buttons: Item[]): Item[];

  override onShow(): void {
    // #card() asserts that its card exists, so nothing below may run before ready() has added the
    // cards.
    if (!this.down("#dataSyncStatus")) return;
    if (syncManager().getIsRunning()) {
      this.disableButtons();
      this.#card("DATA").__showOutcome(translate(...IN_PROGRESS));
    }
    for (const [kind, , , frequency] of CARDS) {
      const isData = kind === "DATA";
      this.#card(kind).setLastSync(translate("IPAD006_TAG163", "Loading..."));
      // The data card passes its concrete type, such as INCREMENTAL, because #nextSync() looks up
      // the scheduled time by it. The calls aren't awaited, so no card waits for another.
      void this.setSyncDate(frequency, isData ? this.__dataSync : kind, isData, this.#card(kind));
    }
  }

  #card(kind: RunKind): SyncStatusCard {
    // Before ready() has run, the lookup finds nothing despite the return type. That is why
    // onShow() tests for a card first and #onSyncStarted() uses "?.".
    const [, itemId] = CARDS.find(([each]) => each === kind)!;
    return this.down<SyncStatusCard>(`#${itemId}`)!;
  }

  /** Shows on a card when this type of sync is due, when it ran last, and how that ended. */
  async setSyncDate(frequency: string, type: string, countsConflicts: boolean, card?: SyncStatusCard): Promise<void> {
    if (!card) return;
    // A setting that can't be read or is null counts as 0. Text that isn't a number gives NaN,
    // which fails the test for > 0 as well, so both show "Not Scheduled"; "60" gives 60 and shows
    // the next time.
    const minutes = Number((await this.__synchronizer.getSettingValue(frequency).catch(() => 0)) ?? 0);
    // The view may have been destroyed during the wait, so this test is repeated after each later
    // one, including the callback.
    if (this.isDestroyed) return;
    card.setNextSync(minutes > 0 ? this.#nextSync(type) : translate("IPAD006_TAG169", "Not Scheduled"));
    const { time, outcome } = await lastRunOf(
      this.__synchronizer,
      type === "CONFIG" || type === "PURGE" ? type : "DATA",
    );
    if (this.isDestroyed) return;
    card.setLastSync(time);
    const status = OUTCOMES[outcome] ? translate(...OUTCOMES[outcome]) : "";
    // While a sync runs, the status of the data card is left alone, so that "In Progress" stays
    // there. Otherwise it waits for the number of conflicts.
    if (!countsConflicts) card.__showOutcome(status, outcome);
    else if (!syncManager().getIsRunning()) {
      syncManager().getConflictCount((found) => {
        if (this.isDestroyed) return;
        // With a count of 3, the card shows the conflicts instead of the outcome, even after a
        // successful run. With 0 it shows the outcome, and without an answer it shows neither a
        // text nor an outcome.
        if (found?.count) showConflicts(card, found.count);
        else card.__showOutcome(found ? status : "", found ? outcome : undefined);
      });
    }
  }

  #nextSync(type: string): string {
    if (syncManager().getIsRunning()) return translate("IPAD006_TAG186", "Running...");
    return this.getDisplayDate(this.__synchronizer.getScheduledSyncTime(type));
  }

  /** Any type that isn't a long run means a data sync: modules use several names for it. */
  async startSync(type: string): Promise<void> {
    // Comes before the first wait, so that a second tap can't start another run while the question
    // is being prepared or is open. Any answer but START enables the buttons again.
    this.disableButtons();
    if (!isLongRun(type)) return this.#startDataSync();
    const { title, text, start } = QUESTIONS[type];
    // Only a reset counts the unsent changes. An empty warning is filtered out below, so that the
    // question doesn't end in blank lines.
    const warning = type === "INITIAL" ? await warnOfUnsentChanges(this.__application) : "";
    const answer = await KLOR.Msg.alert({
      title: translate(...title),
      text: [translate(...text), warning].filter(Boolean).join("<br/><br/>"),
      buttons: [
        { text: translate(...CANCEL), itemId: "CANCEL" },
        { text: translate(...start), itemId: "START", cls: type === "INITIAL" ? "x-danger-button" : "x-main-button" },
      ],
    });
    if (answer !== "START") return this.enableButtons();
    void startInTurn(this, type, async () => {
      // If a SYNC_STOPPED event arrives between the answer and this call, it enables the buttons,
      // so they are disabled again here.
      this.disableButtons();
      await this.__synchronizer.performSync(type);
    });
  }

  async #startDataSync(): Promise<void> {
    this.__application.enableProgressBar();
    await this.__synchronizer.performSync(this.__dataSync);
    // The message appears only if the manager names a data sync as the current type after the
    // start, and only as long as the cache holds no mark of an earlier showing.
    const isRunning = syncManager().isDataSync(syncManager().getSyncType());
    if (!isRunning || (await Cache.readFromDBCache("SHOWN_SYNC_CONFIRM"))) return;
    await KLOR.Msg.alert({
      title: translate("IPAD006_TAG203", "Starting Data Sync"),
      text: translate(
        "IPAD006_TAG226",
        "You may continue using Tarvonel during Sync.<br/><br/>This message will not be shown again.",
      ),
      buttons: [{ text: translate("IPAD006_TAG170", "OK"), itemId: "OK", cls: "x-main-button" }],
    });
    // Written once the message has been answered: if the application ends while it is open, it is
    // shown again at the next data sync.
    await Cache.writeToDBCache("SHOWN_SYNC_CONFIRM", "true");
  }

  /** Shows the progress of a long run, even if it was started elsewhere, since the application can't be used meanwhile. */
  #onSyncStarted(): void {
    this.disableButtons();
    const manager = syncManager();
    const type = manager.getSyncType();
    if (type === "CONFIG") this.goToConfigSyncPage();
    if (type === "PURGE") this.goToPurgeSyncPage();
    if (type === "INITIAL") this.goToResetSyncPage();
    // Unlike a long run, a data sync leaves the user on this screen, so only the card changes.
    if (manager.isDataSync(type)) this.#card("DATA")?.__showOutcome(translate(...IN_PROGRESS));
  }

  /** If the event names no type, no run has ended, and there is nothing new to show. */
  #onSyncStopped(type?: string): void {
    this.enableButtons();
    if (type) refreshSoon(this);
  }

  disableButtons(): void {
    for (const id of BUTTONS) this.down(id)?.disable();
  }

  enableButtons(): void {
    for (const id of BUTTONS) this.down(id)?.enable();
  }

  goToSyncConflictPage(): void {
    this.changeView({ view: "syncconflict", windowTitle: translate("IPAD006_TAG209", "Sync Conflicts") });
  }

  goToConfigSyncPage(): void {
    this.#goToProgress("CONFIG");
  }

  goToPurgeSyncPage(): void {
    this.#goToProgress("PURGE");
  }

  goToResetSyncPage(): void {
    this.#goToProgress("INITIAL");
  }

  #goToProgress(type: LongRun): void {
    const { title, success, progress } = PROGRESS[type];
    // SyncProgressView reads options of these names in its updateOptions(). Only a reset sets
    // resetAppOnFinish, which makes the application start anew afterwards.
    this.changeView({
      view: "syncprogress",
      disableNavMenu: true,
      windowTitle: translate(...title),
      options: {
        successMessage: translate(...success),
        progressMessage: translate(...progress),
        resetAppOnFinish: type === "INITIAL",
      },
    });
  }
}

function showConflicts(card: SyncStatusCard, conflictCount: number): void {
  card.__showOutcome(KLOR.string.substitute(translate(...CONFLICTS), { conflictCount }), "failure", true);
  // Replaces the due time that setSyncDate() has written before, so the conflicts must be shown
  // after that step.
  card.setNextSync(translate("IPAD006_TAG164", "Manual"));
}
