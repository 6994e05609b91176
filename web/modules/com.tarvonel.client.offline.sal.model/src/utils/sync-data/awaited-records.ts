/**
 * On a laptop, Ferrodesk and the explorer refer to each other's new records. If one can't be sent to the office, all
 * records that refer to it have to wait, and tell the technician why.
 */
import type { SqlRow } from "../../nativeservice.ts";
import { readOrRetry } from "../query.ts";
import { selectFrom } from "../statements.ts";

/** Why new records haven't been sent, by their ids on the device. The reasons are in English or in the org's words. */
export type UnsentReasons = Record<string, string>;

export const AWAITS_EXPLORER = "This names a new record of the explorer, which has to go to the office first.";
export const AWAITS_APPLICATION =
  "This names a new record of the other application, which has to go to the office first.";
export const EXPLORER_CLOSED = "Please open the explorer on this laptop, and sync again.";
export const APPLICATION_CLOSED = "Please open the other application on this laptop, and sync again.";
const LACKS_VALUE = "A value is missing there that the office asks for.";
const AWAITS_OTHERS = "There it waits for other new records.";
export const UNSENT_NOTICES = [AWAITS_EXPLORER, EXPLORER_CLOSED, LACKS_VALUE, AWAITS_OTHERS];

/** The two applications keep the org's objections to a record in different columns. */
export async function reasonsFor(ids: readonly string[], column: "Message" | "error_message"): Promise<UnsentReasons> {
  if (ids.length === 0) return {};
  const read = (table: string) => readOrRetry<SqlRow>({ query: selectFrom<string>(table, { Id: ids }) });
  const [incomplete, refused] = await Promise.all([read("ClientSyncLogTransient"), read("ClientSyncConflict")]);
  const refusals = refused.flatMap((row) => (row[column] ? [[row["Id"], row[column]]] : []));
  const lacking = incomplete.map(({ Id }) => [Id, LACKS_VALUE]);
  return Object.fromEntries([...ids.map((id) => [id, AWAITS_OTHERS]), ...refusals, ...lacking]);
}
