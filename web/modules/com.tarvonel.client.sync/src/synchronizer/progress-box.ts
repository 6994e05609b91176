/*
 * Shows a message box with a progress bar and a Cancel button while a configuration sync or a
 * purge runs. The constructor builds and opens the box at once, showProgress then moves the bar
 * and switches the button, and close destroys the box. The numbers of the last report are kept
 * between calls, so a report may leave some of them out. Bar and button are looked up by id at
 * each report.
 */
import { KLOR } from "#lib/utils";
import { translate, WITHOUT_TAG } from "#toolkit/core/texts";

export type BoxedSync = "CONFIG" | "PURGE";

interface Progress {
  currentStep?: number;
  totalCount?: number;
  eventName?: string;
}

type Text = [tag: string, text: string];

/** On laptops a technician may use other programs meanwhile. */
const ON_LAPTOPS: Text = [WITHOUT_TAG, "You will be notified when the sync is complete."];
const TEXTS: Record<BoxedSync, Text> = {
  CONFIG: [
    "IPAD006_TAG251",
    "Please do not switch to another application or press the home button while sync is in progress.<br></br>Doing so will cancel or interrupt the synchronization.",
  ],
  PURGE: [
    "IPAD006_TAG253",
    "Please do not switch to another application or press the home button during this process.<br></br>Doing so will cancel or interrupt the purge.",
  ],
};
const TITLES: Record<BoxedSync, Text> = {
  CONFIG: ["IPAD006_TAG250", "Config Sync in Progress"],
  PURGE: ["IPAD006_TAG252", "Purge Data in Progress"],
};

/** During these steps a purge can no longer be cancelled. */
const PURGING = [
  "SyncGetEventsPurge",
  "SyncGetDownloadCriteriaPurge",
  "SyncGetAdvDownloadCriteriaPurge",
  "SyncGetPriceDataPurge",
  "GrvDataPurge",
  "SyncCleanUpSelect",
  "DataPurge",
];

/** Covers the whole application during a sync that allows no other work. */
export class ProgressBox {
  readonly component = KLOR.create("klor.messagebox", { id: "tools-sync-msgbox" });
  readonly #cancelId: string;
  #currentStep = 0;
  #totalCount = 0;

  constructor(
    readonly type: BoxedSync,
    onCancel: () => void,
  ) {
    // showProgress compares this id to recognise a purge, so both places must use the same string.
    this.#cancelId = type === "CONFIG" ? "configCancel" : "purgeCancel";
    // A missing parameter becomes the string "undefined" and so gets the text for laptops.
    const isMobile = String(KLOR.getClient().getApplicationParameter("client-type")).toLowerCase() === "mobile";
    const text = isMobile ? TEXTS[type] : ON_LAPTOPS;
    KLOR.toolkit.viewport().add(this.component);
    this.component.on("escape", () => false); // only its button, or the end of the sync, closes it
    this.component.ask({
      title: translate(...TITLES[type]),
      message: translate(...text),
      items: [
        { xtype: "klor.progressbar", id: "toolssyncprogressbar", width: "100%", margin: "0 0 24 0", busy: true },
        {
          xtype: "klor.button",
          id: this.#cancelId,
          text: translate("IPAD006_TAG140", "Cancel"),
          disabled: true,
          handler: onCancel,
        },
      ],
    });
  }

  /** Reports about records name no step, so the last step stays. */
  showProgress({ currentStep = this.#currentStep, totalCount = this.#totalCount, eventName = "" }: Progress): void {
    // The defaults were read before this assignment: after a report of step 3 of 12, one without
    // numbers gives 3 of 12 again.
    [this.#currentStep, this.#totalCount] = [currentStep, totalCount];
    const { byId } = KLOR.toolkit;
    const cancel = byId(this.#cancelId);
    // The button starts disabled; the first report outside the PURGING steps enables it.
    if (this.#cancelId === "purgeCancel" && PURGING.includes(eventName)) cancel?.disable();
    else cancel?.enable();
    const bar = byId("toolssyncprogressbar") as { updateProgress?(percentage: number): void } | undefined;
    // Without a total there is nothing to divide by, and the bar stays as it is. Step 3 of 12
    // gives 25.
    if (totalCount > 0) bar?.updateProgress?.(Math.round((currentStep / totalCount) * 100));
  }

  close(): void {
    this.component.destroy();
  }
}
