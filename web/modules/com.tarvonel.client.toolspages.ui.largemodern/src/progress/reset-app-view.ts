import { syncManager } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import { define } from "#toolkit/toolkit";
import { FirstSyncScreen } from "./first-sync-screen.ts";

/** Follows the reset of the application, and opens the start app when it has ended. */
export class ResetAppView extends FirstSyncScreen {
  #hasBegun = false;

  override initialize(): void {
    super.initialize();
    this.bind(syncManager(), "SYNC_STARTED", () => {
      this.#hasBegun ||= syncManager().getSyncType() === "INITIAL";
    });
    this.bind(syncManager(), "SYNC_CONNECTION_ERROR_DIALOG_CANCEL", () => super.__onRunStopped());
  }

  /** Ignores the end of another sync that was still running. */
  protected override __isMine(): boolean {
    return this.#hasBegun;
  }

  override syncFinished(): void {
    this.__application.__openFirstConsoleApp();
  }

  /** If the reset was refused because of another sync, starts it as soon as that has stopped. */
  protected override __onRunStopped(): void {
    if (this.#hasBegun) super.__onRunStopped();
    else void this.__application.getSyncImpl()?.performSync?.("INITIAL");
  }
}

define(
  "com.tarvonel.client.toolspages.ui.largemodern.resetappview.ResetAppView",
  "dpx.tools.sync.resetapp",
  ResetAppView,
);
