import type { Event } from "#lib/api";
import { KLOR } from "#lib/utils";
import { syncManager, View } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import { translate } from "#modules/com.tarvonel.client.dpxconsole/src/utils";
import { Cache } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/cache";
import type { SyncImpl } from "#modules/com.tarvonel.client.sync/src/impl/sync-impl";
import {
  displayDate,
  lastRunOf,
  type Outcome,
  type RunKind,
} from "#modules/com.tarvonel.client.toolspages/src/screens";
import { define, type Item } from "#toolkit/toolkit";
import type { StatusCardOptions, SyncStatusCard } from "../api/status-card.ts";

type SyncType = "ONECALLSYNC" | "CONFIG" | "PURGE" | "INITIAL";
type Text = readonly [tag: string, text: string];

interface CardKind {
  card: string;
  title: string;
  setting: string;
  syncType: "ONECALLSYNC" | "CONFIG" | "PURGE";
  status: RunKind;
}

const CARDS: CardKind[] = [
  {
    card: "dataSyncStatus",
    title: "data sync",
    setting: "Frequency of Master Data",
    syncType: "ONECALLSYNC",
    status: "DATA",
  },
  {
    card: "configSyncStatus",
    title: "config sync",
    setting: "Frequency of Application Changes",
    syncType: "CONFIG",
    status: "CONFIG",
  },
  {
    card: "purgeSyncStatus",
    title: "data purge",
    setting: "Frequency of Application Changes",
    syncType: "PURGE",
    status: "PURGE",
  },
];
const BUTTONS = ["#data_button", "#config_button", "#purge_button", "#reset_button"];
const OUTCOMES: Partial<Record<Outcome, Text>> = {
  success: ["IPAD006_TAG205", "Success"],
  failure: ["IPAD006_TAG158", "Failure"],
};
const CANCEL: Text = ["IPAD006_TAG140", "Cancel"];
const IN_PROGRESS: Text = ["IPAD018_TAG059", "In Progress"];
const CONFLICTS: Text = ["IPAD006_TAG134", "{{conflictCount}} Sync issues need your attention (view)"];
/** The sync manager finishes its own work first. */
const SETTLED = 1000;

const QUESTIONS: Record<Exclude<SyncType, "ONECALLSYNC">, { title: Text; text: Text; start: Text }> = {
  CONFIG: {
    title: ["IPAD006_TAG198", "Start Config Sync?"],
    text: [
      "IPAD006_TAG145",
      "Config Sync may take several minutes. During this activity you will be unable to use the Tarvonel application.",
    ],
    start: ["IPAD006_TAG202", "Start Sync"],
  },
  PURGE: {
    title: ["IPAD006_TAG199", "Start Data Purge?"],
    text: [
      "TODO",
      "Data Purge removes unused and out-of date items. During this activity you will be unable to use the Tarvonel application.",
    ],
    start: ["IPAD006_TAG201", "Start Purge"],
  },
  INITIAL: {
    title: ["IPAD006_TAG178", "Reset Application?"],
    text: [
      "IPAD006_TAG179",
      "Resetting the application erases <b>ALL</b> Tarvonel data from your phone and then restores data and configuration from the server.<br/><br/>This process cannot be undone.",
    ],
    start: ["IPAD006_TAG176", "Reset App"],
  },
};

/** What the progress screen says of a run that takes the whole screen. */
const PROGRESS: Record<keyof typeof QUESTIONS, { title: Text; success: Text; progress: Text }> = {
  CONFIG: {
    title: ["IPAD006_TAG237", "Config Sync"],
    success: ["IPAD006_TAG227", "Your configuration has been updated."],
    progress: [
      "IPAD006_TAG188",
      "Tarvonel is synchronizing with the server to retrieve your latest configurations settings.",
    ],
  },
  PURGE: {
    title: ["IPAD006_TAG174", "Purge Sync"],
    success: ["IPAD006_TAG228", "Your data has been purged."],
    progress: [
      "IPAD.IPAD018_TAG176",
      "Purging data removes old appointments and work orders from your device. They are not deleted from the server. You will be unable to use the application while purging.",
    ],
  },
  INITIAL: {
    title: ["IPAD006_TAG177", "Reset Application"],
    success: ["IPAD006_TAG214", "The Tarvonel application is now ready to use."],
    progress: [
      "IPAD006_TAG189",
      "Tarvonel is synchronizing with the server to retrieve your latest work orders and other items you need.",
    ],
  },
};

/** Syncs on a single screen: three cards with what ran last and runs next, and four buttons. */
export class SyncHomeView extends View {
  protected override initialize(): void {
    super.initialize();
    const manager = syncManager();
    this.bind(manager, "SYNC_STARTED", () => this.#onSyncStarted());
    this.bind(manager, "SYNC_STOPPED", ({ data }: Event<{ syncType?: string }>) => this.#onSyncStopped(data?.syncType));
    this.bind(manager, "SYNC_CONNECTION_ERROR_DIALOG_CANCEL", () => this.#onSyncStopped("CANCEL"));
  }

  get #synchronizer(): SyncImpl {
    return this.application.getSyncImpl() as unknown as SyncImpl;
  }

  override ready(): void {
    this.setViewInfo({ windowTitle: "Sync Status and Actions", backText: "Sync", subTitle: "", hideContextMenu: true });
    const button = (itemId: string, [tag, text]: Text, type: SyncType, flex?: number) =>
      ({
        xtype: "klor.button",
        itemId,
        flex,
        text: translate(tag, text),
        handler: () => void this.startSync(type),
      }) as Item;
    const row = (items: Item[]) => ({
      xtype: "klor.horizontalpanel",
      halign: "center",
      cls: "tools-sync-buttons",
      items,
    });
    const cards = CARDS.map(({ card, title, status }) => ({
      xtype: "tools.sync.status",
      itemId: card,
      title: translate("TODO", title),
      hideSchedule: status !== "DATA",
      onStatusTap: status === "DATA" ? () => this.goToSyncConflictPage() : undefined,
    }));
    this.add([
      ...(cards as (Item & StatusCardOptions)[]),
      row([button("data_button", ["IPAD006_TAG211", "Sync Data"], "ONECALLSYNC")]),
      row([
        button("config_button", ["IPAD006_TAG207", "Sync Config"], "CONFIG", 1),
        button("purge_button", ["IPAD006_TAG173", "Purge Data"], "PURGE", 1),
        button("reset_button", ["IPAD006_TAG176", "Reset App"], "INITIAL", 1),
      ]),
    ]);
  }

  override onShow(): void {
    if (!this.down("#dataSyncStatus")) return;
    const isRunning = syncManager().getIsRunning();
    if (isRunning) {
      this.disableButtons();
      this.#card("dataSyncStatus").setStatus(translate(...IN_PROGRESS));
    }
    for (const kind of CARDS) {
      this.#card(kind.card).setLastSync(translate("IPAD006_TAG163", "Loading..."));
      void this.#showNextSync(kind, isRunning);
      void this.#showLastSync(kind, isRunning);
    }
  }

  #card(id: string): SyncStatusCard {
    return this.down<SyncStatusCard>(`#${id}`)!;
  }

  async #showNextSync({ card, setting, syncType }: CardKind, isRunning: boolean): Promise<void> {
    const minutes = Number((await this.#synchronizer.getSettingValue(setting)) ?? 0);
    if (this.isDestroyed) return;
    const next = () => displayDate(this.#synchronizer.getScheduledSyncTime(syncType));
    if (!(minutes > 0)) this.#card(card).setNextSync(translate("IPAD006_TAG169", "Not Scheduled"));
    else this.#card(card).setNextSync(isRunning ? translate("IPAD006_TAG186", "Running...") : next());
  }

  async #showLastSync({ card, status: kind }: CardKind, isRunning: boolean): Promise<void> {
    const { time, outcome } = await lastRunOf(this.application, kind);
    if (this.isDestroyed) return;
    this.#card(card).setLastSync(time);
    const status = OUTCOMES[outcome] ? translate(...OUTCOMES[outcome]) : " ";
    if (kind !== "DATA") this.#card(card).setStatus(status, outcome === "failure");
    else if (!isRunning) this.#showDataStatus(status);
  }

  #showDataStatus(status: string): void {
    syncManager().getConflictCount((found) => {
      if (this.isDestroyed) return;
      const card = this.#card("dataSyncStatus");
      const conflictCount = found?.count;
      if (!conflictCount) return card.setStatus(found ? status : " ");
      card.setStatus(KLOR.string.substitute(translate(...CONFLICTS), { conflictCount }), true, true);
      card.setNextSync(translate("IPAD006_TAG164", "Manual"));
    });
  }

  async startSync(type: SyncType): Promise<void> {
    this.disableButtons();
    if (type === "ONECALLSYNC") return this.#startDataSync();
    const { title, text, start } = QUESTIONS[type];
    const answer = await KLOR.Msg.alert({
      title: translate(...title),
      text: translate(...text),
      buttons: [
        { text: translate(...CANCEL), itemId: "CANCEL" },
        { text: translate(...start), itemId: "START", cls: "x-main-button" },
      ],
    });
    if (answer === "START") void this.#synchronizer.performSync(type);
    else this.enableButtons();
  }

  async #startDataSync(): Promise<void> {
    this.application.enableProgressBar();
    void this.#synchronizer.performSync("ONECALLSYNC");
    if (await Cache.readFromDBCache("SHOWN_SYNC_CONFIRM")) return;
    await KLOR.Msg.alert({
      title: translate("IPAD006_TAG203", "Starting Data Sync"),
      text: translate(
        "IPAD006_TAG226",
        "You may continue using Tarvonel during Sync.<br/><br/>This message will not be shown again.",
      ),
      buttons: [{ text: translate("IPAD006_TAG170", "OK"), itemId: "OK" }],
    });
    await Cache.writeToDBCache("SHOWN_SYNC_CONFIRM", "true");
  }

  /** Runs that nobody has started here lead to their progress, too: the application can't be used meanwhile. */
  #onSyncStarted(): void {
    this.disableButtons();
    const type = syncManager().getSyncType();
    if (type === "CONFIG") this.goToConfigSyncPage();
    if (type === "PURGE") this.goToPurgeSyncPage();
    if (type === "INITIAL") this.goToResetSyncPage();
    if (type === "ONECALLSYNC" || type === "AGGRESSIVE") {
      this.down<SyncStatusCard>("#dataSyncStatus")?.setStatus(translate(...IN_PROGRESS));
    }
  }

  /** A stop that names no type ended no run: there is nothing new to show. */
  #onSyncStopped(type?: string): void {
    this.enableButtons();
    if (type) setTimeout(() => this.isDestroyed || this.onShow(), SETTLED);
  }

  disableButtons(): void {
    for (const id of BUTTONS) this.down(id)?.disable();
  }

  enableButtons(): void {
    for (const id of BUTTONS) this.down(id)?.enable();
  }

  goToSyncConflictPage(): void {
    this.changeView({ view: "syncconflict" });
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

  #goToProgress(type: keyof typeof PROGRESS): void {
    const { title, success, progress } = PROGRESS[type];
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

define("com.tarvonel.client.toolspages.ui.largemodern.synchomeview.SyncHomeView", "dpx.tools.sync.home", SyncHomeView);
