import { RunView } from "#modules/com.tarvonel.client.toolspages/src/screens";
import { define } from "#toolkit/toolkit";

/**
 * Shows the sync that has to end before the console can open. The console closes this screen, since it knows when the start
 * has ended.
 */
export class InitialSyncView extends RunView {
  override ready(): void {
    this.setViewInfo({ subTitle: "", hideContextMenu: true });
    this.add({ xtype: "tools.sync.progress", message: String(this.getOption("progressMessage") ?? "") });
  }

  /** The device's back key calls this, too. */
  async showExitDialog(): Promise<void> {
    await this.__application.getRoot()!.showExitDialog();
  }

  protected override __onRunEnded(): void {}

  protected override __onInterrupted(): void {}
}

define(
  "com.tarvonel.client.sync.ui.phone.syncprogressview.InitialSyncView",
  "dpx.initial.sync.progress",
  InitialSyncView,
);
