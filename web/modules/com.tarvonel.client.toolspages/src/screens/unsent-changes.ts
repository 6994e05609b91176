import type { EventDispatcher } from "#lib/api";
import { packageName } from "#lib/utils";
import { request } from "#modules/com.tarvonel.client.mvc/src/api";
import { translateWords } from "#toolkit/core/texts";

/** Lists, as markup, the changes that a reset would lose for good. Empty if the server has all of them. */
export async function warnOfUnsentChanges(bus: EventDispatcher): Promise<string> {
  const unsent = await request(bus, "TOOLSPAGES.COUNT_UNSENT_RECORDS", {});
  if (unsent === 0) return "";
  const warning =
    unsent === null
      ? "Changes that were never sent to the server will be lost."
      : `{{unsent}} record${unsent === 1 ? " has" : "s have"} changes that were never sent to the server. They will be lost.`;
  return `<b>${translateWords(warning, { unsent })}</b>`;
}

/** Says how many machines wait in a laptop's explorer, which sends them itself. Empty if there are none. */
export async function tellOfExplorer(bus: EventDispatcher): Promise<string> {
  const objects = await request(bus, "TOOLSPAGES.GET_OBJECTS_UNSENT_IN_EXPLORER", {});
  const unsent = objects.length;
  if (unsent === 0) return "";
  const what = objects.every((name) => name === packageName("Installed_Product__c")) ? "machine" : "record";
  const text =
    unsent === 1
      ? `{{unsent}} ${what} changed in Gearlens hasn't been sent yet. Open Gearlens to send it.`
      : `{{unsent}} ${what}s changed in Gearlens haven't been sent yet. Open Gearlens to send them.`;
  return translateWords(text, { unsent });
}

/** Says, as markup, that unsent changes stay on this device after a sign-out. Empty if the server has all of them. */
export async function tellOfWaitingChanges(bus: EventDispatcher): Promise<string> {
  if ((await request(bus, "TOOLSPAGES.COUNT_UNSENT_RECORDS", {})) === 0) return "";
  const text = "Changes that were never sent to the server wait on this device until you sign in on it again.";
  return `<b>${translateWords(text)}</b>`;
}
