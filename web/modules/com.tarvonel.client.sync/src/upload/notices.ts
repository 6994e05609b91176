import type { Row } from "#modules/com.tarvonel.client.offline.sal.model/src/tables";
import { CLOSED } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/closed-fields";
import { translate } from "../syncutils/translate.ts";

export const EMPTIED = "The office doesn't take these fields of a new appointment from you, and has left them empty:";
export const GONE =
  "The office has removed the process with which this was saved. What was to follow there, such as billing, hasn't happened. Please tell the office.";
export const INCOMPLETE =
  "A value is missing here that the office asks for. Until it is filled in, whatever names this waits, too, such as its work order.";

/** Whether it is the device that tells of something: once the record goes up, nobody can read any more what gets lost with that. */
export function isNotice(message?: string | null): boolean {
  return [CLOSED, EMPTIED, GONE].some((text) => message?.includes(translate("TODO", text)));
}

/** Whether a new record waits for a value. Perhaps nobody knows it for days: there is nothing to decide. */
export function lacksValue({ error_message }: Pick<Row<"ClientSyncConflict">, "error_message">): boolean {
  return error_message === translate("TODO", INCOMPLETE);
}
