import type { EventDispatcher } from "#lib/api";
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

/** Says, as markup, that unsent changes stay on this device after a sign-out. Empty if the server has all of them. */
export async function tellOfWaitingChanges(bus: EventDispatcher): Promise<string> {
  if ((await request(bus, "TOOLSPAGES.COUNT_UNSENT_RECORDS", {})) === 0) return "";
  const text = "Changes that were never sent to the server wait on this device until you sign in on it again.";
  return `<b>${translateWords(text)}</b>`;
}
