import { KLOR } from "#lib/utils";
import { sqlLiteral } from "#lib/utils/sql-literal";
import { deleteFiles } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations/files/delete-attachments";
import type { Row } from "#modules/com.tarvonel.client.offline.sal.model/src/tables";
import { Data, SyncData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { PARTS_OF_REPORTS } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/files/signed-reports";
import { deleteFrom, sqlName } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { isLocalId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import { DELETED } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/notices";
import { deleteFile } from "../purge/files.ts";
import { DRAFTED_IDS, IS_LOCAL, inWork } from "../purge/pending-work.ts";
import { readRows } from "../sync-step/read-rows.ts";
import type { SyncStep } from "../sync-step.ts";

const idsToSend = (column: "Id" | "parent_id") =>
  ["ClientSyncLog", "ClientSuccSyncLog", "ClientWriteIntent"]
    .map((table) => `SELECT ${column} FROM ${table} WHERE operation <> 'delete'`)
    .join(" UNION ");

/** The object of checklists, and its field that names the record which a checklist is about. */
const CHECKLISTS: [string, string] = ["Checklist", "What_Id"];

/** The ids of records of which something waits for upload. */
export const TO_SEND = idsToSend("Id");

/**
 * The ids of records that stay although somebody has deleted them at the server: those of which something waits for upload, and those that
 * such records belong to; those with unsaved input; those with a report that has just been finished, which the log doesn't name yet; and
 * those about which the technician is being asked, even if their new lines have gone up meanwhile.
 */
const NEEDED = `${TO_SEND} UNION ${idsToSend("parent_id")} UNION ${DRAFTED_IDS}
  UNION SELECT record_id FROM QuillsheetHTML WHERE ${IS_LOCAL}
  UNION SELECT Id FROM ClientSyncConflict WHERE operation = 'update' AND error_type = 'conflict'`;

/**
 * Deletes records that somebody has deleted at the server. If something of the technician's waits for such a record, it stays until they
 * have decided about it.
 */
export async function takeDeletions(step: SyncStep, objectName: string, ids: string[]): Promise<void> {
  const owner = await ownerIn(step, CHECKLISTS); // the log of unsent answers doesn't say whose they are
  const answered = owner
    ? `UNION SELECT ${sqlName(owner.field)} FROM ${sqlName(owner.table)} WHERE Id IN (${TO_SEND})`
    : "";
  // the question is asked even if the record itself is gone already
  const typedMeanwhile = "SELECT Id FROM ClientSuccSyncLog WHERE operation = 'update'";
  const staying = `SELECT Id FROM ${sqlName(objectName)} UNION ${typedMeanwhile}`;
  const removed = await remove(step, objectName, ids, `${NEEDED} ${answered}`, staying);
  if (!removed) return;
  const question = { operation: "update", error_type: "conflict", error_message: DELETED } as const;
  await step._insertUpdateSyncConflict({ ...question, Id: removed.kept });
  await takeDeletions(step, KLOR.getCustomObjectName("Service_Order_Line"), await linesOf(step, removed.gone));
}

/**
 * Deletes records that the office's criteria no longer choose for the technician. The server still has them, so unsent work on them can go
 * up: such records stay, with all their lines, until a purge takes them.
 */
export async function takeAway(step: SyncStep, objectName: string, ids: string[]): Promise<void> {
  const [orders, lines] = ["Service_Order", "Service_Order_Line"].map(KLOR.getCustomObjectName) as [string, string];
  const ofOrder = `SELECT Id FROM ${sqlName(lines)} WHERE ${sqlName(orders)} IN (${inWork()})`;
  const needed = objectName === lines ? `${inWork()} UNION ${ofOrder}` : inWork();
  const removed = await remove(step, objectName, ids, needed);
  if (removed) await takeAway(step, lines, await linesOf(step, removed.gone));
}

/**
 * Deletes these records, except those that `needed` selects. Then forgets what was still to be done with them, except with those that
 * `staying` selects after the deletion.
 */
async function remove(step: SyncStep, objectName: string, ids: string[], needed: string, staying = needed) {
  if (ids.length === 0 || !step._isTableInDatabase(objectName)) return undefined;
  const listed = `Id IN (${sqlLiteral(ids)})`;
  const queryArray = [
    `DELETE FROM ${sqlName(objectName)} WHERE ${listed} AND coalesce(Id IN (${needed}), 0) = 0`,
    `SELECT DISTINCT Id FROM (${staying}) WHERE ${listed}`,
  ];
  const left = await readRows<{ Id: string }>(step, { queryArray, doRollBack: true, isVital: true });
  if (!left) return undefined;
  const kept = new Set(left.map(({ Id }) => Id));
  const gone = ids.filter((id) => !kept.has(id));
  await forgetRecords(step, objectName, gone);
  return { kept: [...kept], gone };
}

/** The lines of work orders. They go with their order, whether the server names them or not. */
export function linesOf(step: SyncStep, orderIds: readonly string[]): Promise<string[]> {
  return belongingTo(step, orderIds, ["Service_Order_Line", "Service_Order"]);
}

/** Forgets everything that was still to be done with records that have just been deleted. A save at this moment brings one back. */
export async function forgetRecords(step: SyncStep, objectName: string, ids: string[]): Promise<void> {
  if (ids.length === 0) return;
  if (objectName === "Attachment") await forgetFiles(step, ids);
  await step._deleteRecentItems(ids);
  await step._deleteWebserviceActionsLog(ids);
  await settle(step, ids, { deletedFrom: objectName }); // last: if the power fails before that, all this is done once more
}

/**
 * Deletes files after their rows, since a file that no row names does no harm. Two kinds stay: the only template of a
 * document, until the next configuration brings another one, since no customer could sign without it; and the parts of a
 * report until the PDF that the server has made of them has arrived.
 */
async function forgetFiles(step: SyncStep, ids: string[]): Promise<void> {
  const listed = `Id IN (${sqlLiteral(ids)})`;
  const others = `SELECT parent_id FROM SFAttachments WHERE downloaded = 'true' AND NOT ${listed}`;
  const files = await step._initSQLServiceRequest<Row<"SFAttachments">>({
    query: `SELECT Id, file_path FROM SFAttachments WHERE ${listed}
      AND ifnull(parent_id, '') NOT IN (SELECT Id FROM SFDocTemplate EXCEPT ${others})
      AND Id NOT IN (${PARTS_OF_REPORTS})`,
  });
  await step._deleteRecord(
    "SFAttachments",
    files.map(({ Id }) => Id),
  );
  await Promise.all(files.map(({ file_path }) => deleteFile(step, file_path)));
}

/** Deletes records as the technician would, with their refusals, and with unsent lines, checklists and files. */
export async function deleteHere(step: SyncStep, ids: readonly string[]): Promise<void> {
  if (ids.length === 0) return;
  // before the records themselves: if the power fails in between, the decision about these is still there
  await deleteHere(step, await unsentChecklistsOf(step, ids));
  await deleteUnsentFilesOf(step, ids);
  const deleteRecords = await Promise.all(ids.map((Id) => Data.deleteRecord({ Id })));
  await SyncData.writeSyncRecords({ deleteRecords, isSuccessive: false, isReplay: true });
  await step._deleteRecentItems([...ids]);
  await step._deleteWebserviceActionsLog([...ids]);
}

/** Deletes unsent files and reports of records that are gone: the server can't take them any more. */
export async function deleteUnsentFilesOf(step: SyncStep, ids: readonly string[]): Promise<void> {
  const query = `SELECT Id FROM SFAttachments WHERE parent_id IN (${sqlLiteral(ids)}) AND ${IS_LOCAL}
    UNION SELECT Id FROM QuillsheetHTML WHERE record_id IN (${sqlLiteral(ids)}) AND ${IS_LOCAL}`;
  const files = await step._readIds(query);
  if (files.length > 0) await deleteFiles(files);
}

/** Finds the records that the device no longer has; none if that can't be read. `more` answers a further condition for each object. */
export async function goneHere(
  step: SyncStep,
  ids: readonly string[],
  more: (objectName: string) => string = () => "",
): Promise<string[]> {
  const gone = (await step._byObject(ids)).map(({ value: object, values }) =>
    step._readIds(`SELECT value AS Id FROM json_each(${sqlLiteral(JSON.stringify(values))})
      WHERE value NOT IN (SELECT Id FROM ${sqlName(object)}) ${more(object)}`),
  );
  return (await Promise.all(gone)).flat();
}

export async function unsentChecklistsOf(step: SyncStep, ids: readonly string[]): Promise<string[]> {
  return (await belongingTo(step, ids, CHECKLISTS)).filter(isLocalId);
}

async function belongingTo(step: SyncStep, ids: readonly string[], names: [string, string]): Promise<string[]> {
  const place = ids.length > 0 && (await ownerIn(step, names));
  if (!place) return [];
  return step._readIds(`SELECT Id FROM ${sqlName(place.table)} WHERE ${sqlName(place.field)} IN (${sqlLiteral(ids)})`);
}

/** The table and field that name the owners of records. Nothing if the office hides the field. */
async function ownerIn(step: SyncStep, names: [string, string]): Promise<{ table: string; field: string } | undefined> {
  const [table, field] = names.map(KLOR.getCustomObjectName) as [string, string];
  return (await step._getColumns(table))?.[field] ? { table, field } : undefined;
}

/**
 * Removes records from the log and from the list of conflicts: both sides agree on them. For records that have just been deleted from a
 * table, also removes what was saved during the sync, unless a save has brought them back. `alongside` runs in the same transaction.
 */
export async function settle(
  step: SyncStep,
  ids: readonly string[],
  { deletedFrom, alongside = [] }: { deletedFrom?: string; alongside?: readonly string[] } = {},
): Promise<void> {
  if (ids.length === 0) return;
  const logs = ["ClientSyncLog", "ClientSyncConflict"];
  const queryArray = [...alongside, ...logs.map((table) => deleteFrom<string>(table, { Id: ids }))];
  if (deletedFrom) {
    const isGone = step._isTableInDatabase(deletedFrom)
      ? `Id NOT IN (SELECT Id FROM ${sqlName(deletedFrom)})`
      : "1 = 1";
    queryArray.push(`${deleteFrom("ClientSuccSyncLog", { Id: ids })} AND ${isGone}`);
  }
  await step._initSQLServiceRequest({ queryArray, doRollBack: true });
}
