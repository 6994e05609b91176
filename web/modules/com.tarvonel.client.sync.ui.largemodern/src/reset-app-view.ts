import { FirstSyncScreen } from "#modules/com.tarvonel.client.toolspages.ui.largemodern/src/progress/first-sync-screen";
import { define } from "#toolkit/toolkit";

/**
 * Shows the sync that has to end before the console can open. The console closes this screen, since it knows when the start
 * has ended.
 */
export class ResetAppView extends FirstSyncScreen {
  override syncFinished(): void {}

  protected override __onInterrupted(): void {}
}

define("com.tarvonel.client.sync.ui.largemodern.resetappview.ResetAppView", "dpx.tools.sync.initSync", ResetAppView);
