import { RunView } from "#modules/com.tarvonel.client.toolspages/src/screens";
import { define } from "#toolkit/toolkit";

/** Follows the sync without which the console can't open. The console leaves it: it knows when the start has ended. */
export class InitialSyncView extends RunView {
  override ready(): void {
    this.setViewInfo({ subTitle: "", hideContextMenu: true });
    this.add({ xtype: "tools.sync.progress", message: String(this.getOption("progressMessage") ?? "") });
  }

  /** Also by the device's back key. */
  async showExitDialog(): Promise<void> {
    await this.application.getRoot()!.showExitDialog();
  }

  protected override onRunEnded(): void {}

  protected override onInterrupted(): void {}
}

define(
  "com.tarvonel.client.sync.ui.phone.syncprogressview.InitialSyncView",
  "dpx.initial.sync.progress",
  InitialSyncView,
);
