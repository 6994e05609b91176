import {
  SyncHomeView as SharedSyncHomeView,
  type StatusCardOptions,
} from "#modules/com.tarvonel.client.toolspages/src/screens";
import { define, type Item } from "#toolkit/toolkit";

/** On a tablet, the screen also says when the next data sync is due. */
export class SyncHomeView extends SharedSyncHomeView {
  protected override readonly __dataSync = "ONECALLSYNC";

  protected override __arrange([data, ...cards]: (Item & StatusCardOptions)[], [main, ...buttons]: Item[]): Item[] {
    const row = (items: Item[]): Item => ({
      xtype: "klor.horizontalpanel",
      halign: "center",
      cls: "tools-sync-buttons",
      items,
    });
    const wide = buttons.map((button) => ({ ...button, flex: 1 }) as Item);
    return [{ ...data, hideSchedule: false } as Item, ...cards, row([main!]), row(wide)];
  }
}

define("com.tarvonel.client.toolspages.ui.largemodern.synchomeview.SyncHomeView", "dpx.tools.sync.home", SyncHomeView);
