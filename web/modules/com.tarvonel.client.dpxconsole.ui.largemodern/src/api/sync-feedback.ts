import type { Event } from "#lib/api";
import { KLOR } from "#lib/utils";
import { type NavigationState, translate } from "#modules/com.tarvonel.client.dpxconsole/src/utils";
import { Cache } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/cache";
import type { StepProgress } from "#modules/com.tarvonel.client.sync/src/api";
import type { Progressbar } from "#modules/com.tarvonel.client.ui.components.modern/src/controls";
import { syncManager } from "../sync-manager.ts";
import type { DPXConsoleRootContainer } from "./root-container.ts";
import { SyncDialogs } from "./sync-dialogs.ts";

/** These leave alone what the technician has open. */
const LEAVE_APPS_OPEN = [
  "ONECALLSYNC",
  "AGGRESSIVE",
  "LOCATION",
  "CONFIG_SYNC_REMINDER",
  "INSERT_LOCAL_RECORDS",
  "INCREMENTAL",
  "INCREMENTAL_AGGRESSIVE",
];
const DUE = ["IS_CONFIG_SYNC_DUE", "IS_DATA_PURGE_DUE"];

/** Shows what syncs do while the technician works: a thin bar, a notice at the end, and how many conflicts wait. */
export class SyncFeedback {
  /** Whether the bar follows the sync that runs. */
  isFollowing = false;
  readonly #dialogs: SyncDialogs;

  constructor(private readonly root: DPXConsoleRootContainer) {
    this.#dialogs = new SyncDialogs(root);
  }

  get #isDataSync(): boolean {
    return syncManager().isDataSync(syncManager().getSyncType());
  }

  get #bar(): Progressbar {
    return this.root.down<Progressbar>("#syncMenuProgress")!;
  }

  /** The console shares its listeners with the synchronizer and the sync manager: all their events arrive here. */
  bind(): void {
    const { console } = this.root;
    console.bind("SYNC_STARTED", this.#onStarted, this);
    console.bind("SYNC_STOPPED", this.#onStopped, this);
    console.bind("SYNC_COMPLETED", this.#onCompleted, this);
    console.bind("SYNC_PROGRESS_IMPL", this.#onProgress, this);
    console.bind("SYNC_STARTED_IMPL", this.#onRunStarted, this);
    KLOR.getClient().bind("CONSOLE_APPS_REGISTERED", () => void this.showConflicts());
    this.#dialogs.bind();
  }

  #onStarted(): void {
    if (!LEAVE_APPS_OPEN.includes(syncManager().getSyncType() ?? "")) {
      setTimeout(() => this.root.console.closeClosableApps(), 1);
    }
    if (!this.#isDataSync) return;
    this.isFollowing = true;
    this.#bar.show();
  }

  #onStopped(): void {
    void this.showConflicts();
    this.isFollowing = false;
    this.#bar.updateProgress(0);
    this.#bar.removeCls("dpx-progress-shadow");
  }

  #onCompleted(): void {
    if (!this.#isDataSync || !this.isFollowing) return;
    syncManager().getConflictCount((found) => {
      // conflicts speak for themselves
      if (!found?.count) KLOR.Msg.toast({ text: translate("IPAD006_TAG256", "Data sync completed successfully") });
    });
  }

  #onProgress({ data }: Event<StepProgress>): void {
    const { currentStep = 0, totalCount = 0 } = data ?? {};
    if (this.#isDataSync && this.isFollowing && totalCount > 0) {
      this.#bar.updateProgress(Math.round((currentStep / totalCount) * 100));
    }
  }

  #onRunStarted({ data }: Event<{ runningInitial?: boolean }>): void {
    if (data?.runningInitial) this.#showFirstSync();
    else if (this.#isDataSync && this.isFollowing) this.#bar.addCls("dpx-progress-shadow");
  }

  #showFirstSync(): void {
    this.root.hideLoading();
    const state: NavigationState = {
      app: "initialsyncui",
      view: "resetapp",
      windowTitle: "Welcome to Tarvonel Field Service",
      disableNavMenu: true,
      backText: null,
      hideBackButton: true,
      options: {
        successMessage: translate("IPAD006_TAG214", "The Tarvonel application is now ready to use."),
        progressMessage: translate(
          "IPAD006_TAG189",
          "Tarvonel is synchronizing with the server to retrieve your latest work orders and other items you need.",
        ),
      },
    };
    KLOR.getClient().getServiceInstance("com.tarvonel.client.statemanager")!.pushState(state);
  }

  /** The badge counts conflicts, and the syncs that are due. */
  async showConflicts(): Promise<void> {
    const conflicts = new Promise<number>((answer) =>
      syncManager().getConflictCount((found) => answer(found?.count ?? 0)),
    );
    const due = DUE.map(async (key) => Number((await Cache.readFromDBCache(key)) === "true"));
    const counts = await Promise.all([conflicts, ...due].map((count) => Promise.resolve(count).catch(() => 0)));
    const total = counts.reduce((sum, count) => sum + count, 0);
    for (const button of this.root.launchButtons) {
      if (button.showConflictBadge) button.setBadgeText(total > 0 ? String(total) : "");
    }
  }
}
