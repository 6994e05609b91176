import { syncManager } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import {
  SyncHomeView as SharedSyncHomeView,
  type StatusCardOptions,
} from "#modules/com.tarvonel.client.toolspages/src/screens";
import { translate } from "#toolkit/core/texts";
import { define, type Item } from "#toolkit/toolkit";
import { displayDate } from "./display-date.ts";

/** On a tablet, the screen also says when the next data sync is due. */
export class SyncHomeView extends SharedSyncHomeView {
  protected override readonly dataSync = "ONECALLSYNC";
  readonly getDisplayDate = displayDate;

  protected override arrange([data, ...cards]: (Item & StatusCardOptions)[], [main, ...buttons]: Item[]): Item[] {
    const row = (items: Item[]): Item => ({
      xtype: "klor.horizontalpanel",
      halign: "center",
      cls: "tools-sync-buttons",
      items,
    });
    const wide = buttons.map((button) => ({ ...button, flex: 1 }) as Item);
    return [{ ...data, hideSchedule: false } as Item, ...cards, row([main!]), row(wide)];
  }

  override onShow(): void {
    super.onShow();
    if (this.down("#dataSyncStatus")) void this.#showNextSync();
  }

  async #showNextSync(): Promise<void> {
    const minutes = Number((await this.synchronizer.getSettingValue("Frequency of Master Data")) ?? 0);
    if (this.isDestroyed) return;
    const next = () => this.getDisplayDate(this.synchronizer.getScheduledSyncTime("ONECALLSYNC"));
    const running = () => syncManager().getIsRunning() && translate("IPAD006_TAG186", "Running...");
    this.card("DATA").setNextSync(minutes > 0 ? running() || next() : translate("IPAD006_TAG169", "Not Scheduled"));
  }

  protected override showConflicts(count: number): void {
    super.showConflicts(count);
    this.card("DATA").setNextSync(translate("IPAD006_TAG164", "Manual"));
  }
}

define("com.tarvonel.client.toolspages.ui.largemodern.synchomeview.SyncHomeView", "dpx.tools.sync.home", SyncHomeView);
