import { KLOR } from "#lib/utils";
import { translate } from "#modules/com.tarvonel.client.dpxconsole/src/utils";
import type { StepProgress } from "#modules/com.tarvonel.client.sync/src/api";
import type { Progressbar } from "#modules/com.tarvonel.client.ui.components.modern/src/controls";
import { byId, type Component, viewport } from "#toolkit/toolkit";
import { percentOf } from "../api/sync-progress.ts";

/** From these steps on a purge takes data away, and can't be stopped half-way. */
const PURGING = [
  "SyncGetEventsPurge",
  "SyncGetDownloadCriteriaPurge",
  "SyncGetAdvDownloadCriteriaPurge",
  "SyncGetPriceDataPurge",
  "SyncCleanUpSelect",
  "DataPurge",
];

type Text = readonly [tag: string, text: string];

const TEXTS: Record<"CONFIG" | "PURGE", { title: Text; stay: Text }> = {
  CONFIG: {
    title: ["IPAD006_TAG250", "Config Sync in Progress"],
    stay: [
      "IPAD006_TAG251",
      "Please do not switch to another application or press the home button while sync is in progress.<br></br>Doing so will cancel or interrupt the synchronization.",
    ],
  },
  PURGE: {
    title: ["IPAD006_TAG252", "Purge Data in Progress"],
    stay: [
      "IPAD006_TAG253",
      "Please do not switch to another application or press the home button during this process.<br></br>Doing so will cancel or interrupt the purge.",
    ],
  },
};

/** The progress of a sync during which nothing else can be done. */
export const SyncBox = {
  open(type: "CONFIG" | "PURGE", onCancel: () => void): Component {
    const { title, stay } = TEXTS[type];
    const isPhone = String(KLOR.getClient().getApplicationParameter("client-type")).toLowerCase() === "mobile";
    const text = isPhone ? translate(...stay) : translate("TODO", "You will be notified when the sync is complete.");
    const box = KLOR.create("klor.messagebox", { id: "tools-sync-msgbox" });
    viewport().add(box);
    // only its button, or the end of the sync, closes it
    box.on("escape", () => false);
    return box.ask({
      title: translate(...title),
      message: text,
      items: [
        { xtype: "klor.progressbar", id: "toolssyncprogressbar", width: "100%", margin: "0 0 16 0" },
        {
          xtype: "klor.button",
          id: type === "CONFIG" ? "configCancel" : "purgeCancel",
          text: translate("IPAD006_TAG140", "Cancel"),
          disabled: true,
          handler: onCancel,
        },
      ],
    });
  },

  /** The run has begun and can be stopped. */
  allowCancel(): void {
    for (const id of ["configCancel", "purgeCancel"]) byId(id)?.enable();
  },

  showProgress({ currentStep = 0, totalCount = 0, eventName = "" }: StepProgress & { eventName?: string } = {}): void {
    if (currentStep && totalCount) {
      byId<Progressbar>("toolssyncprogressbar")?.updateProgress(percentOf(currentStep, totalCount));
    }
    if (PURGING.includes(eventName)) byId("purgeCancel")?.disable();
  },
};
