import { KLOR } from "#lib/utils";
import { sql, sqlName } from "#lib/utils/sql";
import { isLocalId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import { readIds } from "../sync-step/described-records.ts";
import { columnsOf } from "../sync-step/tables.ts";
import type { SyncStep } from "../sync-step.ts";

/** The object of checklists, and its field for the record that a checklist is about. */
export const CHECKLISTS: [string, string] = ["Checklist", "What_Id"];

/** Returns the lines of work orders. They are deleted with their order, whether the server names them or not. */
export function linesOf(step: SyncStep, orderIds: readonly string[]): Promise<string[]> {
  return belongingTo(step, orderIds, ["Service_Order_Line", "Service_Order"]);
}

export async function unsentChecklistsOf(step: SyncStep, ids: readonly string[]): Promise<string[]> {
  return (await belongingTo(step, ids, CHECKLISTS)).filter(isLocalId);
}

async function belongingTo(step: SyncStep, ids: readonly string[], names: [string, string]): Promise<string[]> {
  const place = ids.length > 0 && (await ownerIn(step, names));
  if (!place) return [];
  const isOwned = sql`${sqlName(place.field)} IN (${ids})`;
  return readIds(step, sql`SELECT Id FROM ${sqlName(place.table)} WHERE ${isOwned}`);
}

/** Returns the table of records and its field for their owner, or nothing if the office hides the field. */
export async function ownerIn(
  step: SyncStep,
  names: [string, string],
): Promise<{ table: string; field: string } | undefined> {
  const [table, field] = names.map(KLOR.getCustomObjectName) as [string, string];
  return (await columnsOf(step, table))[field] ? { table, field } : undefined;
}
