/*
 * Shows a long run until it ends. updateOptions() keeps the texts, ready() builds the progress
 * pane and a hidden success pane from them, and __onRunEnded() either swaps the two or leaves the
 * screen. Until the end, the hardware back button asks whether to stop the run; after it, the
 * button does the same as "Ok". The question is withdrawn as soon as the run ends or is
 * interrupted.
 */
import { KLOR } from "#lib/utils";
import type { ViewOptions } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import { syncManager } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import { translate, translateWords } from "#toolkit/core/texts";
import { byItemId } from "#toolkit/toolkit";
import { storeOutcome } from "./last-run.ts";
import { RunView } from "./run-view.ts";

const STOP_QUESTION = "stopSyncDialog";

/** Follows a configuration sync, a purge or a reset, and says when it has succeeded. */
export class SyncProgressView extends RunView {
  #successMessage = "";
  #progressMessage = "";
  #resetAppOnFinish = false;

  /**
   * Must run before ready(), which copies both messages into its items; later changes to these
   * fields don't reach the panes.
   */
  protected override updateOptions({ successMessage, progressMessage, resetAppOnFinish }: ViewOptions): void {
    this.#successMessage = String(successMessage ?? "");
    this.#progressMessage = String(progressMessage ?? "");
    this.#resetAppOnFinish = resetAppOnFinish === true;
  }

  override ready(): void {
    this.setViewInfo({ subTitle: "", hideContextMenu: true });
    this.add([
      { xtype: "tools.sync.progress", id: "syncProgressPane", message: this.#progressMessage },
      {
        xtype: "klor.verticalpanel",
        id: "syncMessagePane",
        cls: "tools-first-sync",
        halign: "center",
        flex: 1,
        hidden: true,
        items: [
          { xtype: "klor.label", cls: "tools-subheader", text: translate("IPAD006_TAG206", "Success!") },
          { xtype: "klor.label", text: this.#successMessage },
          {
            xtype: "klor.button",
            cls: "x-main-button",
            text: translate("IPAD006_TAG170", "Ok"),
            // After a reset this may start the application again instead of just leaving the
            // screen.
            handler: () => this.syncFinished(),
          },
        ],
      },
    ]);
  }

  protected override __onRunEnded(isSuccess: boolean): void {
    this.#withdrawQuestion();
    if (isSuccess) this.gotoSuccessView();
    else this.gotoFailureView();
  }

  protected override __onInterrupted(): void {
    this.#withdrawQuestion();
    super.__onInterrupted();
  }

  gotoSuccessView(): void {
    // If ready() hasn't added the pane yet, there is nowhere to show the success, and the screen
    // is left at once.
    const message = this.down("#syncMessagePane");
    this.__progress?.hide();
    if (message) message.show();
    else this.done();
  }

  gotoFailureView(): void {
    this.done();
  }

  syncFinished(): void {
    // Without this parameter there is nothing to launch, so even a reset ends with done().
    const startApp = KLOR.getClient().getApplicationParameter("dpxconsole-runtime-start");
    if (this.#resetAppOnFinish && startApp) this.__application.getRoot()!.launchConsoleApp(String(startApp));
    else this.done();
  }

  override handleHardwareBack(): boolean {
    if (this.__hasEnded) this.syncFinished();
    else void this.showStopDialog();
    return true;
  }

  async showStopDialog(): Promise<void> {
    // The ids tell what happens next, not what the labels say: "Yes" has CONTINUE and goes on to
    // stop the run, while "No" has CANCEL and lets it run.
    const answer = await KLOR.Msg.alert({
      itemId: STOP_QUESTION,
      title: translate("IPAD006_TAG204", "Stop Sync"),
      text: translate("IPAD006_TAG223", "Would you like to stop synchronization?"),
      buttons: [
        { text: translate("IPAD006_TAG224", "Yes"), itemId: "CONTINUE" },
        { text: translate("IPAD006_TAG166", "No"), itemId: "CANCEL", cls: "x-main-button" },
      ],
    });
    // if the run has ended meanwhile, another one may have begun
    if (answer !== "CONTINUE" || this.__hasEnded) return;
    // The type is read and the outcome stored while the run is still the current one, before
    // stopSync() ends it.
    storeOutcome(syncManager().getSyncType() ?? "", translateWords("Canceled"));
    syncManager().stopSync();
  }

  /** Nothing is left to stop. */
  #withdrawQuestion(): void {
    for (const question of byItemId(STOP_QUESTION)) question.destroy();
  }
}
