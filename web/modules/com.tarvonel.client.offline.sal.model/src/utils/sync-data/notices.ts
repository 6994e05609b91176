import { joined, type Sql, sql } from "#lib/utils/sql";
import { translateWords } from "#toolkit/core/texts";
import type { Row } from "../../tables.ts";
import { AWAITS_EXPLORER, UNSENT_NOTICES } from "./awaited-records.ts";
import { CLOSED } from "./closed-fields.ts";

export const CHANGED = "Somebody has changed this record";
export const CHANGED_AND_DELETED = "Somebody has changed this record, which you have deleted";
export const DELETED =
  "Somebody has deleted this record or given it to others. Your changes can only be kept once the office brings it back.";
export const EMPTIED = "The office doesn't take these fields of a new appointment from you, and has left them empty:";
export const GONE =
  "The office has removed the process with which this was saved. What was to follow there, such as billing, hasn't happened. Please tell the office.";
export const INCOMPLETE =
  "A value is missing here that the office asks for. Until it is filled in, whatever names this waits, too, such as its work order.";

const OF_LOSS = [CLOSED, EMPTIED, GONE];
/** If one text begins with another, the longer one comes first. */
export const STORED_NOTICES = [...OF_LOSS, INCOMPLETE, CHANGED_AND_DELETED, CHANGED, DELETED];

/** Translates the notices in a message. They are stored in English, so that the program recognises them in any language. */
export function inTechniciansLanguage(message: string): string {
  const notices = [...STORED_NOTICES, ...UNSENT_NOTICES].map((notice) => notice.replace(/[.?()]/g, "\\$&"));
  return message.replace(new RegExp(notices.join("|"), "g"), (notice) => translateWords(notice));
}

/** Whether the message tells of a loss. Once the record has been sent, the technician can't read about it any more. */
export function isNotice(message?: string | null): boolean {
  return OF_LOSS.some((text) => message?.includes(text));
}

/** The same as a condition of a statement about conflicts. */
export function tellsOfLoss(): Sql {
  const found = OF_LOSS.map((text) => sql`instr(coalesce(error_message, ''), ${text})`);
  return sql`(${joined(found, " OR ")})`;
}

/** Whether a record waits for a value or for another record. That may take days, and there is nothing to decide. */
export function onlyWaits({ error_message }: Pick<Row<"ClientSyncConflict">, "error_message">): boolean {
  return error_message === INCOMPLETE || Boolean(error_message?.startsWith(AWAITS_EXPLORER));
}
