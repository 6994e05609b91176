import type { EventDispatcher } from "#lib/api";
import { KLOR } from "#lib/utils";
import { translate } from "#modules/com.tarvonel.client.dpxconsole/src/utils";
import { request } from "#modules/com.tarvonel.client.mvc/src/api";

/** Names, as markup, what a reset would lose for good. Empty when the server has it all. */
export async function warnOfUnsentChanges(bus: EventDispatcher): Promise<string> {
  const unsent = await request(bus, "TOOLSPAGES.COUNT_UNSENT_RECORDS", {});
  if (unsent === 0) return "";
  const warning =
    unsent === null
      ? "Changes that were never sent to the server will be lost."
      : `{{unsent}} record${unsent === 1 ? " has" : "s have"} changes that were never sent to the server. They will be lost.`;
  return `<b>${KLOR.string.substitute(translate("TODO", warning), { unsent })}</b>`;
}
