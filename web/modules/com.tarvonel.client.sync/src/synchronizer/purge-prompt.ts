/*
 * Puts the questions and the notice that belong to a purge before the technician, each in an alert
 * that the function waits for. The two questions turn the chosen button into a boolean, and any
 * answer other than the agreeing button counts as no.
 */
import { KLOR } from "#lib/utils";
import { translate, translateWords } from "#toolkit/core/texts";

export const PURGE_PROMPT = "purgeReminderWindow";

const REASON =
  "Tarvonel needs to clean up its database to keep things running at top speed. You will not be able to use the application while this operation is running, but it will only take a minute or two, depending on the speed of your connection and the size of the database. If your connection is slow or intermittent, select Clean Up Later.";

/** Asks whether old data may be deleted now. */
export async function mayPurgeNow(): Promise<boolean> {
  // The English wording serves as itemId and only the label is translated, so the comparison below
  // holds in each language.
  const answer = await KLOR.Msg.alert({
    text: translateWords(REASON),
    itemId: PURGE_PROMPT,
    buttons: ["Clean Up Later", "Clean Up Now"].map((text) => ({ itemId: text, text: translateWords(text) })),
  });
  return answer === "Clean Up Now";
}

export async function tellOfRunningSync(): Promise<void> {
  await KLOR.Msg.alert({
    text: translateWords("Failed to Clean up, Data Sync is in progress. Purge will be rescheduled"),
    itemId: "dataSyncRunningWhilePurge",
    buttons: [{ itemId: "purgeLater", text: translateWords("OK") }],
  });
}

/** Asks whether the configuration may be updated first. With an old one, a purge could delete the wrong records. */
export async function mayUpdateConfiguration(): Promise<boolean> {
  const answer = await KLOR.Msg.alert({
    text: translateWords("Configuration must be updated before you can purge data"),
    itemId: "configOutOfDateWindow",
    buttons: [
      { itemId: "CANCEL", text: translate("IPAD006_TAG140", "Cancel") },
      { itemId: "Update", text: translateWords("Update") },
    ],
  });
  // This compares the itemId, not the label, so the capital U must match the button above.
  return answer === "Update";
}
