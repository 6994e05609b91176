/**
 * What the device itself tells the technician about a record that waits. Stored messages hold a code in place of each sentence.
 * So the sentences can be made better, and read in any language, without a change to what devices have stored.
 */
import { joined, type Sql, sql } from "#lib/utils/sql";
import { translateWords } from "#toolkit/core/texts";
import type { Row } from "../../tables.ts";

/** By code. */
const SENTENCES = new Map<string, string>();

export const CHANGED_AND_DELETED = notice(
  "changed and deleted",
  "Somebody has changed this record, which you have deleted",
);
export const CHANGED = notice("changed", "Somebody has changed this record");
/** In place of the notice above, if its last change came in the technician's own name. Others may have changed it before. */
export const CHANGED_BY_SELF = notice(
  "changed by self",
  "This record has been changed since, perhaps on another device of yours",
);
export const DELETED = notice(
  "deleted",
  "Somebody has deleted this record or given it to others. Your changes can only be kept once the office brings it back.",
);
/** For a record that stays on the device only because of input that isn't saved. */
export const DELETED_WHILE_TYPING = notice(
  "deleted while typing",
  "Somebody has deleted this record or given it to others. What you have typed on its page can only be kept once the office brings it back.",
);
export const CLOSED = notice("closed", "The office no longer takes what you have typed in these fields:");
export const EMPTIED = notice(
  "emptied",
  "The office doesn't take these fields of a new appointment from you, and has left them empty:",
);
export const GONE = notice(
  "gone",
  "The office has removed the process with which this was saved. What was to follow there, such as billing, hasn't happened. Please tell the office.",
);
export const INCOMPLETE = notice(
  "incomplete",
  "A value is missing here that the office asks for. Until it is filled in, whatever names this waits, too, such as its work order.",
);
export const AWAITS_EXPLORER = notice(
  "awaits explorer",
  "This names a new record of the explorer, which has to go to the office first.",
);
export const AWAITS_APPLICATION = notice(
  "awaits application",
  "This names a new record of the other application, which has to go to the office first.",
);
export const EXPLORER_CLOSED = notice("explorer closed", "Please open the explorer on this laptop, and sync again.");
export const APPLICATION_CLOSED = notice(
  "application closed",
  "Please open the other application on this laptop, and sync again.",
);
export const LACKS_VALUE = notice("lacks value", "A value is missing there that the office asks for.");
export const AWAITS_OTHERS = notice("awaits others", "There it waits for other new records.");

const OF_LOSS = [CLOSED, EMPTIED, GONE];

/** Puts the sentences into a stored message, in the technician's language. */
export function inTechniciansLanguage(
  message: string,
  translate: (sentence: string) => string = translateWords,
): string {
  return message.replace(/\[\[[a-z ]+\]\]/g, (code) => (SENTENCES.has(code) ? translate(SENTENCES.get(code)!) : code));
}

/** Whether the message tells of a loss. Once the record has been sent, the technician can't read about it any more. */
export function isNotice(message?: string | null): boolean {
  return OF_LOSS.some((code) => message?.includes(code));
}

/** The same as a condition of a statement about conflicts. */
export function tellsOfLoss(): Sql {
  const found = OF_LOSS.map((code) => sql`instr(coalesce(error_message, ''), ${code})`);
  return sql`(${joined(found, " OR ")})`;
}

/** Whether a record waits for a value or for another record. That may take days, and there is nothing to decide. */
export function onlyWaits({ error_message }: Pick<Row<"ClientSyncConflict">, "error_message">): boolean {
  return error_message === INCOMPLETE || Boolean(error_message?.startsWith(AWAITS_EXPLORER));
}

function notice(name: string, sentence: string): string {
  const code = `[[${name}]]`;
  SENTENCES.set(code, sentence);
  return code;
}
