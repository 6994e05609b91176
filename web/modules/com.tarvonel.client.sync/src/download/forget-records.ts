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

/** Checklists, and the field in which they name the record that they are about. */
const CHECKLISTS: [string, string] = ["Checklist", "What_Id"];

/** Ids of records of which something goes to the server. */
export const TO_SEND = idsToSend("Id");

/**
 * These, and the ids of those that they belong to, or on whose pages something was typed and not saved yet. A report that has
 * just been finished is noted when files go up. What the technician is being asked about stays, also when its new lines have
 * gone up meanwhile.
 */
const NEEDED = `${TO_SEND} UNION ${idsToSend("parent_id")} UNION ${DRAFTED_IDS}
  UNION SELECT record_id FROM QuillsheetHTML WHERE ${IS_LOCAL}
  UNION SELECT Id FROM ClientSyncConflict WHERE operation = 'update' AND error_type = 'conflict'`;

/**
 * Deletes what somebody has deleted at the server. A record for which the technician has done something unsent stays, until
 * they have decided about it.
 */
export async function takeDeletions(step: SyncStep, objectName: string, ids: string[]): Promise<void> {
  const owner = await ownerIn(step, CHECKLISTS); // the log of unsent answers doesn't say whose they are
  const answered = owner
    ? `UNION SELECT ${sqlName(owner.field)} FROM ${sqlName(owner.table)} WHERE Id IN (${TO_SEND})`
    : "";
  // also where the record itself is gone already
  const typedMeanwhile = "SELECT Id FROM ClientSuccSyncLog WHERE operation = 'update'";
  const staying = `SELECT Id FROM ${sqlName(objectName)} UNION ${typedMeanwhile}`;
  const removed = await remove(step, objectName, ids, `${NEEDED} ${answered}`, staying);
  if (!removed) return;
  const question = { operation: "update", error_type: "conflict", error_message: DELETED } as const;
  await step._insertUpdateSyncConflict({ ...question, Id: removed.kept });
  await takeDeletions(step, KLOR.getCustomObjectName("Service_Order_Line"), await linesOf(step, removed.gone));
}

/**
 * Deletes what the office's criteria no longer choose for the technician. The server still has it, so what they have done on
 * it goes up as ever: such a record stays, with all its lines, until a purge takes it.
 */
export async function takeAway(step: SyncStep, objectName: string, ids: string[]): Promise<void> {
  const [orders, lines] = ["Service_Order", "Service_Order_Line"].map(KLOR.getCustomObjectName) as [string, string];
  const ofOrder = `SELECT Id FROM ${sqlName(lines)} WHERE ${sqlName(orders)} IN (${inWork()})`;
  const needed = objectName === lines ? `${inWork()} UNION ${ofOrder}` : inWork();
  const removed = await remove(step, objectName, ids, needed);
  if (removed) await takeAway(step, lines, await linesOf(step, removed.gone));
}

/**
 * Deletes the records without the `needed` ones, and forgets what was still to be done with them, but not with the `staying` ones.
 * These are selected after the others are deleted.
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

/** Lines of work orders can't be without them, whether the server says so or not. */
export function linesOf(step: SyncStep, orderIds: readonly string[]): Promise<string[]> {
  return belongingTo(step, orderIds, ["Service_Order_Line", "Service_Order"]);
}

/** Forgets everything that was still to be done with records that have just been deleted. Who saves one now brings it back. */
export async function forgetRecords(step: SyncStep, objectName: string, ids: string[]): Promise<void> {
  if (ids.length === 0) return;
  if (objectName === "Attachment") await forgetFiles(step, ids);
  await step._deleteRecentItems(ids);
  await step._deleteWebserviceActionsLog(ids);
  await settle(step, ids, { deletedFrom: objectName }); // last: when the power goes before, all this is done once more
}

/**
 * The files go last: one that nobody names does no harm. A document's only template stays until the next configuration brings
 * another one: without it no customer could sign. Nor do the parts of a report go that the server has made a PDF of: the device
 * needs them until that is here.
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
  // before the records themselves: when the power goes in between, the decision about these is still there
  await deleteHere(step, await unsentChecklistsOf(step, ids));
  await deleteUnsentFilesOf(step, ids);
  const deleteRecords = await Promise.all(ids.map((Id) => Data.deleteRecord({ Id })));
  await SyncData.writeSyncRecords({ deleteRecords, isSuccessive: false, isReplay: true });
  await step._deleteRecentItems([...ids]);
  await step._deleteWebserviceActionsLog([...ids]);
}

/** Files and reports that the server can't take any more: their record is gone. */
export async function deleteUnsentFilesOf(step: SyncStep, ids: readonly string[]): Promise<void> {
  const query = `SELECT Id FROM SFAttachments WHERE parent_id IN (${sqlLiteral(ids)}) AND ${IS_LOCAL}
    UNION SELECT Id FROM QuillsheetHTML WHERE record_id IN (${sqlLiteral(ids)}) AND ${IS_LOCAL}`;
  const files = await step._readIds(query);
  if (files.length > 0) await deleteFiles(files);
}

/** Which of these records the device has no more; none where that can't be read. `more` is another condition for those of an object. */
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

/** Where records say to which others they belong, unless the office hides it. */
async function ownerIn(step: SyncStep, names: [string, string]): Promise<{ table: string; field: string } | undefined> {
  const [table, field] = names.map(KLOR.getCustomObjectName) as [string, string];
  return (await step._getColumns(table))?.[field] ? { table, field } : undefined;
}

/**
 * Both sides agree on these records: nothing waits any more, and there is nothing to decide. Of those that have just been
 * deleted from a table, what somebody has saved there since still waits. `alongside` are statements of the same transaction.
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
