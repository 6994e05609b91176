import { KLOR } from "#lib/utils";
import { joined, type Sql, sql, sqlName } from "#lib/utils/sql";
import { update } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import {
  DELETED,
  DELETED_WHILE_TYPING,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/notices";
import {
  forgetDeleted,
  noteDeleted,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import { storeConflict } from "../sync-step/change-log.ts";
import { readIds } from "../sync-step/described-records.ts";
import { runSql, trySql } from "../sync-step/device-requests.ts";
import { isTableInDatabase } from "../sync-step/tables.ts";
import type { SyncStep } from "../sync-step.ts";
import { DRAFTED_IDS, IS_LOCAL, inWork } from "../utils/pending-work.ts";
import { CHECKLISTS, linesOf, ownerIn } from "./belonging-records.ts";
import { forgetRecords } from "./forget-records.ts";

const idsToSend = (column: "Id" | "parent_id") =>
  joined(
    ["ClientSyncLog", "ClientSuccSyncLog", "ClientWriteIntent"].map(
      (table) => sql`SELECT ${sqlName(column)} FROM ${sqlName(table)} WHERE operation <> 'delete'`,
    ),
    " UNION ",
  );

/** Selects the ids of records that have something to upload. */
export const TO_SEND = idsToSend("Id");

/**
 * Selects the ids of records with saved work: those that have something to upload, and those that such records belong to; those
 * with a report that has just been finished, which the log doesn't name yet; and those that the technician is being asked about,
 * even if their new lines have gone up meanwhile.
 */
async function worked(step: SyncStep): Promise<Sql> {
  const owner = await ownerIn(step, CHECKLISTS); // the log doesn't say which record an unsent checklist is about
  const answered = owner
    ? sql` UNION SELECT ${sqlName(owner.field)} FROM ${sqlName(owner.table)} WHERE Id IN (${TO_SEND})`
    : sql``;
  return sql`${TO_SEND} UNION ${idsToSend("parent_id")}${answered}
    UNION SELECT record_id FROM QuillsheetHTML WHERE ${IS_LOCAL}
    UNION SELECT Id FROM ClientSyncConflict
      WHERE operation = 'update' AND error_type = 'conflict' AND error_message IS NOT ${DELETED_WHILE_TYPING}`;
}

/**
 * Deletes records that somebody has deleted at the server. If the technician's unsent work or unsaved input needs such a record,
 * it stays until they have decided about it.
 */
export async function takeDeletions(step: SyncStep, objectName: string, ids: string[]): Promise<void> {
  noteDeleted(ids);
  const work = await worked(step);
  // the question is asked even if the record itself is gone already
  const typedMeanwhile = sql`SELECT Id FROM ClientSuccSyncLog WHERE operation = 'update'`;
  const staying = sql`SELECT Id FROM ${sqlName(objectName)} UNION ${typedMeanwhile}`;
  const removed = await remove(step, objectName, ids, sql`${work} UNION ${DRAFTED_IDS}`, staying);
  if (!removed) return;
  forgetDeleted(removed.kept);
  const question = { operation: "update", error_type: "conflict", disputed: "" } as const;
  const saved = await readIds(step, sql`SELECT Id FROM (${work}) WHERE Id IN (${removed.kept})`);
  const typed = removed.kept.filter((id) => !saved.includes(id));
  await storeConflict(step, { ...question, Id: saved, error_message: DELETED });
  await storeConflict(step, { ...question, Id: typed, error_message: DELETED_WHILE_TYPING });
  await takeDeletions(step, KLOR.getCustomObjectName("Service_Order_Line"), await linesOf(step, removed.gone));
}

/**
 * Looks again at the questions about deleted records with unsaved input. If it has been saved, the question stays until the
 * technician has decided. If it has been discarded, nothing is left to decide, and the record goes.
 */
export async function reviewDeletedWhileTyping(step: SyncStep): Promise<void> {
  const asked = { error_message: DELETED_WHILE_TYPING };
  const queryArray = [
    update("ClientSyncConflict", { error_message: DELETED }, asked, sql`Id IN (${await worked(step)})`),
    update("ClientSyncConflict", { override_flag: "SERVER_OVERRIDE" }, asked, sql`Id NOT IN (${DRAFTED_IDS})`),
  ];
  await trySql(step, { queryArray });
}

/**
 * Deletes records that the office's criteria no longer choose for the technician. The server still has them, so unsent work on
 * them can go up: such records stay, with all their lines, until a purge removes them.
 */
export async function takeAway(step: SyncStep, objectName: string, ids: string[]): Promise<void> {
  const [orders, lines] = ["Service_Order", "Service_Order_Line"].map(KLOR.getCustomObjectName) as [string, string];
  const ofOrder = sql`SELECT Id FROM ${sqlName(lines)} WHERE ${sqlName(orders)} IN (${inWork()})`;
  const needed = objectName === lines ? sql`${inWork()} UNION ${ofOrder}` : inWork();
  const removed = await remove(step, objectName, ids, needed);
  if (removed) await takeAway(step, lines, await linesOf(step, removed.gone));
}

/**
 * Deletes these records, except those that `needed` selects. Then forgets what was still to be done with them, except with
 * those that `staying` selects after the deletion.
 */
async function remove(step: SyncStep, objectName: string, ids: string[], needed: Sql, staying = needed) {
  if (ids.length === 0 || !isTableInDatabase(objectName)) return undefined;
  const listed = sql`Id IN (${ids})`;
  const statements = [
    sql`DELETE FROM ${sqlName(objectName)} WHERE ${listed} AND coalesce(Id IN (${needed}), 0) = 0`,
    sql`SELECT DISTINCT Id FROM (${staying}) WHERE ${listed}`,
  ];
  const kept = new Set((await runSql<{ Id: string }>(step, statements)).map(({ Id }) => Id));
  const gone = ids.filter((id) => !kept.has(id));
  await forgetRecords(step, objectName, gone);
  return { kept: [...kept], gone };
}
