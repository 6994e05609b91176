import { KLOR } from "#lib/utils";
import { sqlLiteral } from "#lib/utils/sql-literal";
import {
  DISCARDED_IDS,
  isAlsoMadeElsewhere,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/dependent-records";
import { getTableForId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/object-maps";
import { sqlName } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { isLocalId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import { deleteHere, linesOf, TO_SEND, unsentChecklistsOf } from "./forget-records.ts";
import type { ReferenceMap } from "./local-references.ts";
import { renamingInValues } from "./remote-ids.ts";
import type { SyncDataEvent } from "./sync-data-event.ts";

/**
 * What refers to a new record that is deleted by now goes without it: the server would refuse it for good. Where another one stood
 * before, that comes back. New lines and checklists go with their header, also those that a page has saved in the moment in which
 * it was deleted.
 */
export async function emptyDeadReferences(step: SyncDataEvent, references: ReferenceMap): Promise<void> {
  const dead: string[] = [];
  for (const { value: object, values } of await step._byObject(Object.keys(references))) {
    const wasOwn = isAlsoMadeElsewhere(object) ? `AND value IN (${DISCARDED_IDS})` : "";
    const query = `SELECT value AS Id FROM json_each(${sqlLiteral(JSON.stringify(values))})
      WHERE value NOT IN (SELECT Id FROM ${sqlName(object)}) AND coalesce(value IN (${TO_SEND}), 0) = 0 ${wasOwn}`;
    dead.push(...(await step._readIds(query)));
  }
  if (dead.length === 0) return;
  await deleteHere(step, [...(await newLinesOf(step, dead)), ...(await unsentChecklistsOf(step, dead))]);
  await nameFormerOnes(step, dead, references);
  await step._updateUnsyncableRecords(Object.fromEntries(dead.map((id) => [id, ""])), references);
  const queryArray = dead.flatMap((localId) => renamingInValues({ localId, serverId: "" }));
  await step._initSQLServiceRequest({ queryArray, doRollBack: true });
}

/** The server still has them. Only parts of a machine stay where that one was put: what they were part of is somewhere else. */
async function nameFormerOnes(step: SyncDataEvent, dead: readonly string[], references: ReferenceMap): Promise<void> {
  const machines = KLOR.getCustomObjectName("Installed_Product");
  const queryArray = dead.flatMap((id) =>
    references[id]!.flatMap((item) => {
      if ("isInsert" in item || (item.object === machines && getTableForId(id) === machines)) return [];
      const [column, path] = [sqlName(item.field), sqlLiteral(`$."${item.field}"`)];
      const before = `json_extract(old_values, ${path})`;
      const edit = `Id = ${sqlLiteral(item.recId)} AND operation = 'update' AND ${before} <> '' AND ${before} NOT LIKE '%local%'`;
      return [
        `UPDATE ${sqlName(item.object)} SET ${column} = coalesce((SELECT ${before} FROM ClientSyncLog WHERE ${edit}), ${column})
          WHERE Id = ${sqlLiteral(item.recId)} AND ${column} = ${sqlLiteral(id)}`,
        `UPDATE ClientSyncLog SET old_values = json_remove(old_values, ${path}), new_values = json_remove(new_values, ${path})
          WHERE ${edit} AND json_extract(new_values, ${path}) = ${sqlLiteral(id)}`,
      ];
    }),
  );
  if (queryArray.length > 0) await step._initSQLServiceRequest({ queryArray, doRollBack: true });
}

/** Lines that are saved on pages of their own are logged without their header. */
async function newLinesOf(step: SyncDataEvent, headerIds: string[]): Promise<string[]> {
  const query = `SELECT Id FROM ClientSyncLog WHERE record_type <> 'attachment' AND parent_id IN (${sqlLiteral(headerIds)})`;
  return [...new Set([...(await linesOf(step, headerIds)), ...(await step._readIds(query))])].filter(isLocalId);
}
