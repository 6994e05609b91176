import type { Event } from "#lib/api";
import { KLOR } from "#lib/utils";
import { translate } from "#toolkit/core/texts";
import type { Progressbar } from "#toolkit/shared/controls";
import type { NavigationState } from "../utils.ts";
import type { ConsoleRoot } from "./console-root.ts";
import { syncManager } from "./sync-manager.ts";

/** During these syncs, the technician's open apps stay open. */
const LEAVE_APPS_OPEN = [
  "ONECALLSYNC",
  "AGGRESSIVE",
  "LOCATION",
  "CONFIG_SYNC_REMINDER",
  "INSERT_LOCAL_RECORDS",
  "INCREMENTAL",
  "INCREMENTAL_AGGRESSIVE",
];

/** Shows the progress of syncs in a thin bar while the technician works, and the number of conflicts. */
export abstract class SyncFeedback<Root extends ConsoleRoot = ConsoleRoot> {
  /** Whether the bar follows the current sync. */
  isFollowing = false;

  constructor(protected readonly root: Root) {}

  protected get __isDataSync(): boolean {
    return syncManager().isDataSync(syncManager().getSyncType());
  }

  protected get __bar(): Progressbar {
    return this.root.down<Progressbar>("#syncMenuProgress")!;
  }

  /** The console shares its listeners with the synchronizer and the sync manager: all their events arrive here. */
  bind(): void {
    const { console } = this.root;
    console.bind("SYNC_STARTED", this.__onStarted, this);
    console.bind("SYNC_STOPPED", this.#onStopped, this);
    console.bind("SYNC_COMPLETED", this.__onCompleted, this);
    console.bind("SYNC_PROGRESS_IMPL", this.#onProgress, this);
    console.bind("SYNC_STARTED_IMPL", this.#onRunStarted, this);
    console.bind("SYNC_ATTACHMENTS_STOPPED", () => void this.showConflicts());
    KLOR.getClient().bind("CONSOLE_APPS_REGISTERED", () => void this.showConflicts());
  }

  protected __onStarted(): void {
    if (LEAVE_APPS_OPEN.includes(syncManager().getSyncType() ?? "")) return;
    setTimeout(() => this.root.console.closeClosableApps(), 1);
  }

  #onStopped(): void {
    void this.showConflicts();
    this.isFollowing = false;
    this.__bar.updateProgress(0);
    this.__bar.removeCls("dpx-progress-shadow");
  }

  protected __onCompleted(): void {}

  #onProgress({ data }: Event<{ currentStep?: number; totalCount?: number }>): void {
    const { currentStep = 0, totalCount = 0 } = data ?? {};
    if (this.__isDataSync && this.isFollowing && totalCount > 0) {
      this.__bar.updateProgress(Math.round((currentStep / totalCount) * 100));
    }
  }

  #onRunStarted({ data }: Event<{ runningInitial?: boolean }>): void {
    if (data?.runningInitial) this.#showFirstSync();
    else if (this.__isDataSync && this.isFollowing) this.__bar.addCls("dpx-progress-shadow");
  }

  /** The screen on which the technician waits for the first sync. */
  protected abstract get __firstSync(): NavigationState;

  #showFirstSync(): void {
    this.root.hideLoading();
    const options = {
      successMessage: translate("IPAD006_TAG214", "The Tarvonel application is now ready to use."),
      progressMessage: translate(
        "IPAD006_TAG189",
        "Tarvonel is synchronizing with the server to retrieve your latest work orders and other items you need.",
      ),
    };
    const states = KLOR.getClient().getServiceInstance("com.tarvonel.client.statemanager")!;
    states.pushState({ app: "initialsyncui", disableNavMenu: true, options, ...this.__firstSync });
  }

  /** Tells the buttons that lead to conflicts how many there are. */
  abstract showConflicts(): Promise<void>;
}
