import { sql, sqlName } from "#lib/utils/sql";
import { currentIdOf } from "#modules/com.tarvonel.client.asterwell.offline.model/src/edits/change-log";
import { deleteRecords } from "#modules/com.tarvonel.client.asterwell.offline.model/src/operations/delete-records";
import type { StoredRecord } from "#modules/com.tarvonel.client.asterwell.offline.model/src/records";
import { handOver } from "#modules/com.tarvonel.client.asterwell.offline.model/src/tree/hand-over";
import { batchesOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/batches";
import { execQuery } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import { conditionsFor } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query-literal";
import { selectFrom } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { isLocalId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import { isLongAgo } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/untold-deletions";
import { isAllDue } from "../all-due.ts";
import { isHidden } from "../describes.ts";
import { readServerIds, UNSENT_IDS_OF_EXPLORER } from "../own-tables.ts";
import type { SyncRun } from "../sync-run.ts";
import { noteLostEdits } from "./lost-edits.ts";
import { settleNewRecords } from "./new-records.ts";
import { sentObjects } from "./waiting-changes.ts";

/** Removes the new records that the technician has given up. Records below them stay. */
export async function discardRecords(sync: SyncRun): Promise<void> {
  const query = selectFrom<string>("ClientSyncConflict", { Action: "CLIENT_DELETE" });
  const rows = await execQuery<{ Id: string; ObjectName: string }>({ query });
  if (rows.length === 0) return;
  await settleNewRecords(sync); // the org may have accepted some of them meanwhile, and those stay
  const doomed = rows.filter(({ Id }) => isLocalId(currentIdOf(Id)));
  for (const { Id, ObjectName } of doomed) await handOver(ObjectName, Id);
  await deleteRecords(doomed.map(({ Id: id, ObjectName: objectName }) => ({ id, objectName })));
}

/** Removes records that were deleted in the org, together with their unsent changes. */
export async function takeDeletions(sync: SyncRun, lastSync: string): Promise<void> {
  // the org doesn't list deletions of records that were hidden from the technician at the time
  const isToldOf = !isLongAgo(lastSync, sync.http.firstSentAt ?? sync.startedAt) && !(await isAllDue());
  const isNews = `IsDeleted = true AND LastModifiedDate > ${sync.lastDataSyncTime}`;
  for (const objectName of sentObjects()) {
    const query = `SELECT Id FROM ${objectName} WHERE ${isNews}`;
    const deleted = await sync.http.findIfAllowed<{ Id: string }>(query, { resource: "queryAll" });
    if (!isToldOf || !deleted) await takeUntoldDeletions(sync, objectName);
    for (const batch of batchesOf(deleted ?? [])) {
      const ids = batch.map(({ Id }) => Id);
      await removeDeleted(sync, objectName, ids);
    }
  }
}

/** Removes those of the records that are here, and keeps a note of what the technician has typed into them. */
export async function removeDeleted(sync: SyncRun, objectName: string, ids: readonly string[]): Promise<void> {
  const rows = await execQuery<StoredRecord>({ query: selectFrom<string>(objectName, { Id: ids }) });
  if (rows.length === 0) return;
  await noteLostEdits(sync, objectName, rows);
  await deleteRecords(rows.map(({ Id: id }) => ({ id, objectName })));
}

/**
 * If the org can't list all deletions, as after a long holiday, the device asks which of its records still exist. It only asks
 * for ids, since nearly all of them do. If the org refuses to tell, the records stay.
 */
async function takeUntoldDeletions(sync: SyncRun, objectName: string): Promise<void> {
  if (isHidden(sync.describe(objectName))) return;
  const stored = await readServerIds(
    sql`SELECT Id FROM ${sqlName(objectName)} WHERE Id NOT IN (${UNSENT_IDS_OF_EXPLORER})`,
  );
  const there = new Set<string>();
  for (const condition of conditionsFor("Id", stored)) {
    const found = await sync.http.findIfAllowed<{ Id: string }>(`SELECT Id FROM ${objectName} WHERE ${condition}`);
    if (!found) return;
    for (const { Id } of found) there.add(Id);
  }
  const gone = stored.filter((id) => !there.has(id));
  if (gone.length > 0) await deleteRecords(gone.map((id) => ({ id, objectName })));
}
