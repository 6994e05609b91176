import { joined, type Sql, sql, sqlName } from "#lib/utils/sql";
import { deleteFiles } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations/files/delete-attachments";
import { Data, SyncData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { unsentChecklistsOf } from "../download/belonging-records.ts";
import { forgetRecentItems, forgetWebServices } from "../sync-step/change-log.ts";
import { groupByObject, readIds } from "../sync-step/described-records.ts";
import type { SyncStep } from "../sync-step.ts";
import { IS_LOCAL } from "../utils/pending-work.ts";

/** Deletes records as the technician would, with their refusals, and with unsent lines, checklists and files. */
export async function deleteHere(step: SyncStep, ids: readonly string[]): Promise<void> {
  if (ids.length === 0) return;
  // before the records themselves: if the power fails in between, the decision about these is still there
  await deleteHere(step, await unsentChecklistsOf(step, ids));
  await deleteUnsentFilesOf(step, ids);
  const deleteRecords = await Promise.all(ids.map((Id) => Data.deleteRecord({ Id })));
  await SyncData.writeSyncRecords({ deleteRecords, isSuccessive: false, isReplay: true });
  await forgetRecentItems(step, [...ids]);
  await forgetWebServices(step, [...ids]);
}

/** Deletes unsent files and reports of records that are gone: the server can't take them any more. */
export async function deleteUnsentFilesOf(step: SyncStep, ids: readonly string[]): Promise<void> {
  const query = sql`SELECT Id FROM SFAttachments WHERE parent_id IN (${ids}) AND ${IS_LOCAL}
    UNION SELECT Id FROM QuillsheetHTML WHERE record_id IN (${ids}) AND ${IS_LOCAL}`;
  const files = await readIds(step, query);
  if (files.length > 0) await deleteFiles(files);
}

/** Finds the records that the device no longer has. `isMeant` returns a further condition for each object. */
export async function goneHere(
  step: SyncStep,
  ids: readonly string[],
  isMeant?: (objectName: string) => Sql,
): Promise<string[]> {
  const gone = (await groupByObject(step, ids)).map(({ value: object, values }) => {
    const isGone = sql`value NOT IN (SELECT Id FROM ${sqlName(object)})`;
    const isFound = joined(isMeant ? [isGone, isMeant(object)] : [isGone], " AND ");
    return readIds(step, sql`SELECT value AS Id FROM json_each(${JSON.stringify(values)}) WHERE ${isFound}`);
  });
  return (await Promise.all(gone)).flat();
}
