import { type Sql, sql, sqlName } from "#lib/utils/sql";
import type { Row } from "#modules/com.tarvonel.client.offline.sal.model/src/tables";
import { PARTS_OF_REPORTS } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/files/signed-reports";
import { deleteFrom } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { forgetRecentItems, forgetWebServices } from "../sync-step/change-log.ts";
import { deleteFile, runSql, trySql } from "../sync-step/device-requests.ts";
import { deleteRecords } from "../sync-step/record-writes.ts";
import { isTableInDatabase } from "../sync-step/tables.ts";
import type { SyncStep } from "../sync-step.ts";

/** The condition that the technician is being asked about something that was saved after the upload had begun. */
const IS_ABOUT_LATER = sql`(error_type = 'conflict' AND coalesce(override_flag, '') = ''
  AND Id IN (SELECT Id FROM ClientSuccSyncLog UNION SELECT Id FROM ClientWriteIntent))`;

/**
 * Forgets everything that was still to be done with records that have just been deleted. If the technician saves one at this
 * moment, it comes back.
 */
export async function forgetRecords(step: SyncStep, objectName: string, ids: string[]): Promise<void> {
  if (ids.length === 0) return;
  if (objectName === "Attachment") await forgetFiles(step, ids);
  await forgetRecentItems(step, ids);
  await forgetWebServices(step, ids);
  await settle(step, ids, { deletedFrom: objectName }); // last: if the power fails before that, all this is done once more
}

/**
 * Removes records from the log and from the list of conflicts, since both sides agree on them. For records that have just been
 * deleted from a table, also removes what was saved during the sync, unless a save has brought them back. For others, a
 * question about what was saved during the sync stays. The statements in `alongside` run in the same transaction.
 */
export async function settle(
  step: SyncStep,
  ids: readonly string[],
  { deletedFrom, alongside = [] }: { deletedFrom?: string; alongside?: readonly Sql[] } = {},
): Promise<void> {
  if (ids.length === 0) return;
  const queryArray = [
    ...alongside,
    deleteFrom("ClientSyncLog", { Id: ids }),
    deleteFrom("ClientSyncConflict", { Id: ids }, ...(deletedFrom ? [] : [sql`NOT ${IS_ABOUT_LATER}`])),
  ];
  if (deletedFrom) {
    const isGone = isTableInDatabase(deletedFrom)
      ? sql`Id NOT IN (SELECT Id FROM ${sqlName(deletedFrom)})`
      : sql`1 = 1`;
    queryArray.push(deleteFrom("ClientSuccSyncLog", { Id: ids }, isGone));
  }
  await trySql(step, { queryArray, doRollBack: true });
}

/**
 * Deletes files after their rows, since a file that no row names does no harm. Two kinds stay: the only template of a
 * document, until the next configuration brings another one, since no customer could sign without it; and the parts of a
 * report until the PDF that the server has made of them has arrived.
 */
export async function forgetFiles(step: SyncStep, ids: string[]): Promise<void> {
  const listed = sql`Id IN (${ids})`;
  const others = sql`SELECT parent_id FROM SFAttachments WHERE downloaded = 'true' AND NOT ${listed}`;
  const files = await runSql<Row<"SFAttachments">>(
    step,
    sql`SELECT Id, file_path FROM SFAttachments WHERE ${listed}
      AND ifnull(parent_id, '') NOT IN (SELECT Id FROM SFDocTemplate EXCEPT ${others})
      AND Id NOT IN (${PARTS_OF_REPORTS})`,
  );
  await deleteRecords(
    step,
    "SFAttachments",
    files.map(({ Id }) => Id),
  );
  await Promise.all(files.map(({ file_path }) => deleteFile(step, file_path)));
}
