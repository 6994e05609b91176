/**
 * On a laptop, Ferrodesk and the explorer refer to each other's new records. If one can't be sent to the office, all
 * records that refer to it have to wait, and tell the technician why.
 */
import type { SqlRow } from "../../nativeservice.ts";
import { readOrRetry } from "../query.ts";
import { selectFrom } from "../statements.ts";
import { AWAITS_OTHERS, LACKS_VALUE } from "./notices.ts";

/** Why new records haven't been sent, by their ids on the device. The reasons are notices or the org's own words. */
export type UnsentReasons = Record<string, string>;

/** The two applications keep the org's objections to a record in different columns. */
export async function reasonsFor(ids: readonly string[], column: "Message" | "error_message"): Promise<UnsentReasons> {
  if (ids.length === 0) return {};
  const read = (table: string) => readOrRetry<SqlRow>({ query: selectFrom<string>(table, { Id: ids }) });
  const [incomplete, refused] = await Promise.all([read("ClientSyncLogTransient"), read("ClientSyncConflict")]);
  const refusals = refused.flatMap((row) => (row[column] ? [[row["Id"], row[column]]] : []));
  const lacking = incomplete.map(({ Id }) => [Id, LACKS_VALUE]);
  return Object.fromEntries([...ids.map((id) => [id, AWAITS_OTHERS]), ...refusals, ...lacking]);
}
