/*
 * The start screen of the search. It drops the remembered folding when a suitable sync completes,
 * when it is refreshed and when it is destroyed.
 */
import { syncManager } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import { SearchesView } from "#modules/com.tarvonel.client.dpxsearchdelivery/src/screens";
import { translateSearch } from "#toolkit/core/texts";
import { define } from "#toolkit/toolkit";
import { forgetFolding } from "./memory.ts";

export class HomeView extends SearchesView {
  readonly getSyncManager = syncManager;

  override initialize(): void {
    super.initialize();
    this.bind(syncManager(), "SYNC_COMPLETED", () => this.syncCompleteRefresh());
  }

  get title(): string {
    return translateSearch("IPAD.IPAD006_TAG239", "Explore");
  }

  /** Leaves an open search alone, which does this itself. */
  syncCompleteRefresh(): void {
    const type = syncManager().getSyncType();
    // A hidden view ignores the sync, and so does a visible one after a sync of another type.
    if (!this.isHidden() && (type === "ONECALLSYNC" || type === "AGGRESSIVE")) this.refreshView();
  }

  refreshView(): void {
    forgetFolding();
  }

  override destroy(): void {
    // Asked before the base class destroys the view: a repeated call must not clear folding
    // remembered since the first.
    if (!this.isDestroyed) this.refreshView();
    super.destroy();
  }
}

define("com.tarvonel.client.dpxsearchdelivery.ui.largemodern.api.HomeView", "dpx.search.home", HomeView);
