import { sqlLiteral } from "#lib/utils/sql-literal";
import type { Row } from "../../tables.ts";
import { translated } from "../colleagues.ts";
import { CLOSED } from "./closed-fields.ts";

export const EMPTIED = "The office doesn't take these fields of a new appointment from you, and has left them empty:";
export const GONE =
  "The office has removed the process with which this was saved. What was to follow there, such as billing, hasn't happened. Please tell the office.";
export const INCOMPLETE =
  "A value is missing here that the office asks for. Until it is filled in, whatever names this waits, too, such as its work order.";

/** Whether it is the device that tells of something: once the record goes up, nobody can read any more what gets lost with that. */
export function isNotice(message?: string | null): boolean {
  return notices().some((text) => message?.includes(text));
}

/** The same as a condition of a statement about conflicts. */
export function tellsOfLoss(): string {
  return `(${notices()
    .map((text) => `instr(coalesce(error_message, ''), ${sqlLiteral(text)})`)
    .join(" OR ")})`;
}

function notices(): string[] {
  return [CLOSED, EMPTIED, GONE].map((text) => translated(text));
}

/** Whether a new record waits for a value. Perhaps nobody knows it for days: there is nothing to decide. */
export function lacksValue({ error_message }: Pick<Row<"ClientSyncConflict">, "error_message">): boolean {
  return error_message === translated(INCOMPLETE);
}
