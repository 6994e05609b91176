import { KLOR } from "#lib/utils";
import { sqlLiteral } from "#lib/utils/sql-literal";
import { deleteFiles } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations/delete-attachments";
import type { Row } from "#modules/com.tarvonel.client.offline.sal.model/src/tables";
import { Data, SyncData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { deleteFrom, sqlName } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { deleteFile } from "../purge/files.ts";
import { IS_LOCAL } from "../purge/pending-work.ts";
import type { SyncEvent } from "../syncevent.ts";
import { translate } from "../syncutils/translate.ts";
import { readRows } from "./read-rows.ts";

/** Ids of records, and of those that they belong to, for which something goes to the server that still needs them. */
export const NEEDED = ["ClientSyncLog", "ClientSuccSyncLog", "ClientWriteIntent"]
  .flatMap((table) => ["Id", "parent_id"].map((column) => `SELECT ${column} FROM ${table} WHERE operation <> 'delete'`))
  .join(" UNION ");

const DELETED = "Somebody has deleted this record. Your changes can only be kept once the office has restored it.";

/**
 * Deletes what somebody has deleted at the server. A record for which the technician has done something unsent stays, until
 * they have decided about it.
 */
export async function takeDeletions(step: SyncEvent, objectName: string, ids: string[]): Promise<void> {
  if (ids.length === 0 || !step._isTableInDatabase(objectName)) return;
  const own = `FROM ${sqlName(objectName)} WHERE Id IN (${sqlLiteral(ids)})`;
  const typedMeanwhile = `SELECT Id FROM ClientSuccSyncLog WHERE operation = 'update' AND Id IN (${sqlLiteral(ids)})`;
  const queryArray = [
    `DELETE ${own} AND coalesce(Id IN (${NEEDED}), 0) = 0`,
    `SELECT Id ${own} UNION ${typedMeanwhile}`, // also where the record itself is gone already
  ];
  const left = await readRows<{ Id: string }>(step, { queryArray, doRollBack: true, isVital: true });
  if (!left) return;
  const needed = left.map(({ Id }) => Id);
  if (needed.length > 0) {
    await step._insertUpdateSyncConflict({
      Id: needed,
      operation: "update",
      error_type: "conflict",
      error_message: translate("TODO", DELETED),
    });
  }
  await forgetRecords(
    step,
    objectName,
    ids.filter((id) => !needed.includes(id)),
  );
}

/** Deletes records that the server has no more, and everything that was still to be done with them. */
export async function forgetRecords(step: SyncEvent, objectName: string, ids: string[]): Promise<void> {
  if (ids.length === 0) return;
  await step._deleteRecord(objectName, ids);
  if (objectName === "Attachment") await forgetFiles(step, ids);
  await settle(step, ids, true);
  await step._deleteRecentItems(ids);
  await step._deleteWebserviceActionsLog(ids);
}

/** The files go last: one that nobody names does no harm. */
export async function forgetFiles(step: SyncEvent, ids: string[]): Promise<void> {
  const files = await step._getRecordsByIds<Row<"SFAttachments">>("SFAttachments", ids);
  await step._deleteRecord("SFAttachments", ids);
  await Promise.all(files.map(({ file_path }) => deleteFile(step, file_path)));
}

/** Deletes records as the technician would, with their refusals, and with unsent lines, checklists and files. */
export async function deleteHere(step: SyncEvent, ids: readonly string[]): Promise<void> {
  if (ids.length === 0) return;
  // before the records themselves: when the power goes in between, the decision about these is still there
  await deleteHere(step, await unsentChecklistsOf(step, ids));
  const files = await step._initSQLServiceRequest<{ Id: string }>({
    query: `SELECT Id FROM SFAttachments WHERE parent_id IN (${sqlLiteral(ids)}) AND ${IS_LOCAL}`,
  });
  if (files.length > 0) await deleteFiles(files.map(({ Id }) => Id));
  const deleteRecords = await Promise.all(ids.map((Id) => Data.deleteRecord({ Id })));
  await SyncData.writeSyncRecords({ deleteRecords, isSuccessive: false, isReplay: true });
  await step._deleteRecentItems([...ids]);
  await step._deleteWebserviceActionsLog([...ids]);
}

async function unsentChecklistsOf(step: SyncEvent, ids: readonly string[]): Promise<string[]> {
  const checklists = KLOR.getCustomObjectName("Checklist");
  if (!step._isTableInDatabase(checklists)) return [];
  const isTheirs = `${sqlName(KLOR.getCustomObjectName("What_Id"))} IN (${sqlLiteral(ids)})`;
  const query = `SELECT Id FROM ${sqlName(checklists)} WHERE ${isTheirs} AND ${IS_LOCAL}`;
  return (await step._initSQLServiceRequest<{ Id: string }>({ query })).map(({ Id }) => Id);
}

/** Both sides agree on these records: nothing waits any more, and there is nothing to decide. */
export async function settle(step: SyncEvent, ids: readonly string[], isAlsoWaiting = false): Promise<void> {
  if (ids.length === 0) return;
  const tables = ["ClientSyncLog", "ClientSyncConflict", ...(isAlsoWaiting ? ["ClientSuccSyncLog"] : [])];
  const queryArray = tables.map((table) => deleteFrom<string>(table, { Id: ids }));
  await step._initSQLServiceRequest({ queryArray, doRollBack: true });
}
