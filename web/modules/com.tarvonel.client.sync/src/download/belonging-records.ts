import { KLOR } from "#lib/utils";
import { type Sql, sql, sqlName } from "#lib/utils/sql";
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

/** Objects whose records and lines are useful only together. */
export function wholeOwners(): string[] {
  return [KLOR.getCustomObjectName("Service_Order"), "Case"];
}

/**
 * Selects the objects of all other lines on the device, those of cases and of the office's own objects, with the field that
 * names the record to which they belong. Objects without a describe are left out: the technician may no longer see them,
 * although their tables are still there.
 */
export function selectOwnLines(owners = wholeOwners()): Sql {
  const lines = KLOR.getCustomObjectName("Service_Order_Line");
  return sql`SELECT DISTINCT line.object_name AS name, line.parent_column AS field, owner.object_name AS owner
    FROM SFProcessComponent AS line JOIN SFProcessComponent AS owner USING (process_id)
    WHERE line.component_type = 'TARGETCHILD' AND line.layout_id <> '' AND line.object_name <> ${lines}
      AND owner.component_type = 'TARGET' AND owner.object_name IN (${owners})
      AND owner.object_name IN (SELECT name FROM sqlite_master WHERE type = 'table')
      AND line.object_name IN (SELECT object_name FROM SFObjectDescribe)
      AND line.parent_column COLLATE NOCASE IN (SELECT name FROM pragma_table_info(line.object_name))`;
}
