/** The questions that the tools ask on tablets and laptops before something starts. */
import type { EventDispatcher } from "#lib/api";
import { KLOR } from "#lib/utils";
import {
  confirm,
  SIGN_OUT,
  tellOfWaitingChanges,
  warnOfUnsentChanges,
} from "#modules/com.tarvonel.client.toolspages/src/screens";
import { translate, translateWords, WITHOUT_TAG } from "#toolkit/core/texts";

export function confirmDataSync(isForReports: boolean): Promise<boolean> {
  const goOn = "<br><br>You can continue to use the Tarvonel app during";
  return confirm({
    text: translateWords(
      isForReports
        ? `This will initiate a data sync.${goOn} this process.`
        : `Data Sync will retrieve the latest appointments, work orders and other information.${goOn} data sync.`,
    ),
    itemId: "toolsSyncWindow",
    confirm: { tag: isForReports ? "IPAD006_TAG202" : WITHOUT_TAG, text: "Start Sync" },
    remember: isForReports ? "SHOW_REPORTS_SYNC_CONFIRM" : "SHOW_DATA_SYNC_CONFIRM",
  });
}

export function confirmConfigSync(): Promise<boolean> {
  return confirm({
    text: translateWords("Sync Configuration? You will not be able to use the app during this process."),
    itemId: "toolsSyncWindow",
    confirm: { tag: "IPAD011_TAG002", text: "OK" },
    remember: "SHOW_CONFIG_SYNC_CONFIRM",
  });
}

export function confirmPurge(itemId: string): Promise<boolean> {
  return confirm({
    text: translateWords("Purge Data? You will not be able to use the app during this process."),
    itemId,
    confirm: { tag: WITHOUT_TAG, text: "Start Purge" },
    remember: "SHOW_PURGE_DATA_CONFIRM",
  });
}

/** Offers a configuration sync, since the configuration is too old for a purge. */
export function confirmUpdate(itemId: string): Promise<boolean> {
  const text = translateWords("Configuration must be updated before you can purge data");
  return confirm({ text, itemId, confirm: { tag: WITHOUT_TAG, text: "Update" } });
}

export async function confirmReset(bus: EventDispatcher): Promise<boolean> {
  const lines = [
    translateWords("Resetting the app will delete all Tarvonel data on this device. This process cannot be undone."),
    await warnOfUnsentChanges(bus),
    translateWords("Are you sure you want to do this?"),
  ];
  return confirm({
    text: lines.filter(Boolean).join("<br><br>"),
    itemId: "toolsSyncWindow",
    cancel: { tag: "IPAD006_TAG166", text: "No" },
    confirm: { tag: "IPAD006_TAG224", text: "Yes" },
    isFinal: true,
  });
}

export async function confirmSignOut(bus: EventDispatcher): Promise<boolean> {
  const waiting = await tellOfWaitingChanges(bus);
  const usual = translateWords("You will need an internet connection to sign back in.");
  const remember = waiting ? undefined : "SHOW_SIGN_OUT_CONFIRM"; // who has silenced the usual words hasn't read these
  return confirm({ text: [waiting, usual].filter(Boolean).join("<br><br>"), confirm: SIGN_OUT, remember });
}

/** Asks whether to try again, since the server hasn't answered. */
export async function confirmRetry(): Promise<boolean> {
  const choice = await KLOR.Msg.alert({
    title: translate("IPAD011_TAG008", "Connection Error"),
    text: translateWords(
      "There is an issue with your connection to the server. Please try again later. If the problem persists, contact your system administrator.",
    ),
    buttons: [
      { text: translate("IPAD014_TAG024", "Cancel"), itemId: "Cancel" },
      { text: translate("IPAD018_TAG040", "Retry"), itemId: "OK", cls: "x-main-button" },
    ],
  });
  return choice === "OK";
}
