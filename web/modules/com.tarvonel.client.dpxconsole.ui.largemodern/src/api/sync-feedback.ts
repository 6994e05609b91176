import { KLOR } from "#lib/utils";
import { countConflicts, SyncFeedback } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import type { NavigationState } from "#modules/com.tarvonel.client.dpxconsole/src/utils";
import { Cache } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/cache";
import { translate, translateWords } from "#toolkit/core/texts";
import { afterReading } from "#toolkit/shared/popups/notices";
import type { DPXConsoleRootContainer } from "./root-container.ts";

const DUE = ["IS_CONFIG_SYNC_DUE", "IS_DATA_PURGE_DUE"];

/** On tablets every data sync shows a progress bar, and a notice at its end. */
export class TabletSyncFeedback extends SyncFeedback<DPXConsoleRootContainer> {
  protected override __onStarted(): void {
    super.__onStarted();
    if (!this.__isDataSync) return;
    this.isFollowing = true;
    this.__bar.show();
  }

  protected override async __onCompleted(): Promise<void> {
    if (!this.__isDataSync || !this.isFollowing) return;
    if (await countConflicts()) return; // the badge already shows them
    const text = translate("IPAD006_TAG256", "Data sync completed successfully");
    afterReading(() => KLOR.Msg.toast({ text })); // a save that has begun the sync may have told where its record is
  }

  protected get __firstSync(): NavigationState {
    return {
      view: "resetapp",
      windowTitle: translateWords("Welcome to Tarvonel Field Service"),
      backText: null,
      hideBackButton: true,
    };
  }

  /** The badge counts conflicts, and the syncs that are due. */
  async showConflicts(): Promise<void> {
    const due = DUE.map(async (key) => Number((await Cache.readFromDBCache(key)) === "true"));
    const counts = await Promise.all([countConflicts(), ...due].map((count) => Promise.resolve(count).catch(() => 0)));
    const total = counts.reduce((sum, count) => sum + count, 0);
    for (const button of this.root.__launchButtons) {
      if (button.showConflictBadge) button.setBadgeText(total > 0 ? String(total) : "");
    }
  }
}
