import type { Event } from "#lib/api";
import { KLOR } from "#lib/utils";
import { syncManager } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import { RunView, tutorial } from "#modules/com.tarvonel.client.toolspages/src/screens";
import { translate, translateWords } from "#toolkit/core/texts";

/** The steps of the sync, in words that the waiting technician understands. */
const PHASES: Record<string, string> = {
  SyncInitServer: "Initializing...",
  SyncLocalMetadata: "Downloading Configuration",
  PopulateIgnoreList: "Validating configuration",
  SyncConfigDataInitial: "Processing configuration",
  SyncGetPriceMetadata: "Processing configuration",
  SyncSettings: "Processing configuration",
  SyncRecordTypes: "Processing configuration",
  SyncGetDeleteEvents: "Processing configuration",
  SyncGetDownloadCriteria: "Processing configuration",
  SyncGetPriceData: "Syncing pricebook",
  SyncLocalData: "Syncing data tables",
  UpdateTarvonelEvents: "Updating calendar",
  UpdateTarvonelEventsInitial: "Updating calendar",
  SyncCleanUpSelect: "Finalizing configuration",
};

const DOWNLOADING =
  "We're downloading the latest work orders, appointments, and other information you need to deliver flawless field service. This process can take a few minutes.";
const STAY =
  "<b>Please do not press the home button or switch to another application because this will stop the download process.</b>";

/** The whole screen during the first sync: the present step, pictures to look at, and the progress. */
export abstract class FirstSyncScreen extends RunView {
  override initialize(): void {
    super.initialize();
    this.bind(syncManager(), "SYNC_EVENT_STARTED_IMPL", ({ data }: Event<{ getName(): string }>) => {
      const phase = PHASES[data?.getName() ?? ""];
      if (phase) this.__phase = translateWords(phase);
    });
  }

  protected override __onRunEnded(): void {
    this.syncFinished();
  }

  /** Called when the sync has ended, whether it has succeeded or not. */
  abstract syncFinished(): void;

  override ready(): void {
    this.setViewInfo({ subTitle: "", hideContextMenu: true });
    const isPhone = String(KLOR.getClient().getApplicationParameter("client-type")).toLowerCase() === "mobile";
    const line = (text: string) => ({ xtype: "klor.label", cls: "tools-sync-success-label", text });
    this.add({
      xtype: "klor.verticalpanel",
      cls: "tools-first-sync",
      halign: "center",
      valign: "center",
      flex: 1,
      items: [
        {
          xtype: "klor.panel",
          id: "resetMessagePane",
          items: [
            line(translate("IPAD006_TAG240", DOWNLOADING)),
            line(isPhone ? translate("IPAD006_TAG241", STAY) : ""),
          ],
        },
        tutorial(),
        { xtype: "tools.sync.progress", id: "resetappprogressbar", hasTutorial: false, height: "" },
      ],
    });
  }
}
