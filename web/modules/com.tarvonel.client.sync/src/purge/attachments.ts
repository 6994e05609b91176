import { KLOR } from "#lib/utils";
import { sql, sqlName } from "#lib/utils/sql";
import { deleteFile, runSql, trySql } from "../sync-step/device-requests.ts";
import { deleteRecords } from "../sync-step/record-writes.ts";
import type { SyncStep } from "../sync-step.ts";
import { IS_LOCAL, PENDING_IDS } from "../utils/pending-work.ts";
import { deleteBesidesListed, LISTED_IDS } from "./listed-ids.ts";
import { isOlderThan } from "./old-records.ts";

/** Two objects may have key prefixes that differ in letter case only. */
const PREFIX = sql`substr(ParentId, 1, 3) COLLATE BINARY`;

/** The file was made on the device, and exists nowhere else until it is uploaded. */
const IS_OWN_FILE = sql`Id LIKE 'attach\\_local\\_%' ESCAPE '\\'`;

/** Deletes attachments that are old, or whose record is gone. Their files are deleted with all others that no row names. */
export async function purgeAttachments(step: SyncStep, days: number): Promise<void> {
  const objects = await runSql<{ key_prefix: string; object_name: string }>(
    step,
    sql`SELECT key_prefix, object_name FROM SFObjectDescribe
      WHERE key_prefix COLLATE BINARY IN (SELECT DISTINCT ${PREFIX} FROM Attachment)`,
  );
  for (const { key_prefix, object_name } of objects) await purgeAttachmentsOf(step, days, key_prefix, object_name);
  // the server's record of an uploaded file comes later, or never, if the file belongs to a record that was fetched on demand
  await deleteBesidesListed(step, "Attachment", [
    sql`DELETE FROM SFAttachments WHERE Id NOT IN (SELECT Id FROM Attachment) AND NOT ${IS_LOCAL}
      AND Id NOT IN (${PENDING_IDS}) AND Id NOT IN (${LISTED_IDS})
      AND ifnull(${isOlderThan(days, "last_modified_date")}, 1)`,
  ]);
}

async function purgeAttachmentsOf(step: SyncStep, days: number, keyPrefix: string, objectName: string): Promise<void> {
  const isTemplate = objectName === KLOR.getCustomObjectName("Doc_Template");
  const parents = sqlName(isTemplate ? "SFDocTemplate" : objectName);
  const own = sql`${PREFIX} = ${keyPrefix} AND Id NOT IN (${PENDING_IDS})`;
  const orphans = sql`DELETE FROM Attachment WHERE ${own} AND ParentId NOT IN (SELECT Id FROM ${parents})`;
  const old = sql`DELETE FROM Attachment WHERE ${own} AND ${isOlderThan(days, "CreatedDate")} AND NOT ${IS_LOCAL}
    AND Id NOT IN (${LISTED_IDS})`;
  await deleteBesidesListed(step, "Attachment", isTemplate ? [orphans] : [orphans, old]);
}

/** Deletes files that were made on the device and no longer wait for upload. */
export async function purgeUploadedFiles(step: SyncStep): Promise<void> {
  const where = sql`${IS_OWN_FILE} AND Id NOT IN (${PENDING_IDS})`;
  const files = await runSql<{ Id: string; file_path: string }>(
    step,
    sql`SELECT Id, file_path FROM SFAttachments WHERE ${where}`,
  );
  await deleteRecords(
    step,
    "SFAttachments",
    files.map(({ Id }) => Id),
  );
  await Promise.all(files.map(({ file_path }) => deleteFile(step, file_path)));
  await trySql(step, {
    query: sql`DELETE FROM ClientSyncLog WHERE ${IS_OWN_FILE} AND Id NOT IN (SELECT Id FROM SFAttachments)`,
  });
}
