import {
  SyncHomeView as SharedSyncHomeView,
  type StatusCardOptions,
} from "#modules/com.tarvonel.client.toolspages/src/screens";
import { define, type Item } from "#toolkit/toolkit";

/** On phones the buttons are at the bottom, within reach of the thumb. */
export class SyncHomeView extends SharedSyncHomeView {
  protected override readonly __dataSync = "INCREMENTAL";

  protected override __arrange(cards: (Item & StatusCardOptions)[], [main, ...others]: Item[]): Item[] {
    const buttons = [
      { ...main, cls: "x-main-button", iconCls: "icon-refresh" } as Item,
      { xtype: "klor.horizontalpanel", items: others } as Item,
    ];
    return [
      {
        xtype: "klor.verticalpanel",
        cls: "tools-sync dpx-page",
        halign: "full",
        flex: 1,
        scrollable: "vertical",
        items: [...cards, { xtype: "klor.verticalpanel", cls: "tools-sync-buttons", halign: "full", items: buttons }],
      },
    ];
  }
}

define("com.tarvonel.client.toolspages.ui.phone.synchomeview.SyncHomeView", "dpx.tools.sync.home", SyncHomeView);
