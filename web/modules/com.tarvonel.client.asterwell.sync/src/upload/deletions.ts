import { currentIdOf } from "#modules/com.tarvonel.client.asterwell.offline.model/src/edits/change-log";
import { deleteRecords } from "#modules/com.tarvonel.client.asterwell.offline.model/src/operations/delete-records";
import type { StoredRecord } from "#modules/com.tarvonel.client.asterwell.offline.model/src/records";
import { handOver } from "#modules/com.tarvonel.client.asterwell.offline.model/src/tree/hand-over";
import { batchesOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/batches";
import { execQuery } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import { conditionsFor } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query-literal";
import { selectFrom, sqlName } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { isLocalId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import { isLongAgo } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/untold-deletions";
import { isAllDue } from "../all-due.ts";
import { isHidden } from "../describes.ts";
import { readServerIds, UNSENT_IDS_OF_EXPLORER } from "../own-tables.ts";
import type { SyncRun } from "../sync-run.ts";
import { noteLostEdits } from "./lost-edits.ts";
import { settleNewRecords } from "./new-records.ts";
import { sentObjects } from "./waiting-changes.ts";

/** Removes the new records that the technician has given up. What hangs on them stays. */
export async function discardRecords(sync: SyncRun): Promise<void> {
  const query = selectFrom<string>("ClientSyncConflict", { Action: "CLIENT_DELETE" });
  const rows = await execQuery<{ Id: string; ObjectName: string }>({ query });
  if (rows.length === 0) return;
  await settleNewRecords(sync); // the org may have taken one meanwhile: that one stays
  const doomed = rows.filter(({ Id }) => isLocalId(currentIdOf(Id)));
  for (const { Id, ObjectName } of doomed) await handOver(ObjectName, Id);
  await deleteRecords(doomed.map(({ Id: id, ObjectName: objectName }) => ({ id, objectName })));
}

/** Removes what somebody has deleted at the org, with all that waited for it here. */
export async function takeDeletions(sync: SyncRun, lastSync: string): Promise<void> {
  // deletions of what the office has kept from the technician were not listed for them
  const isToldOf = !isLongAgo(lastSync, sync.http.firstSentAt ?? sync.startedAt) && !(await isAllDue());
  const isNews = `IsDeleted = true AND LastModifiedDate > ${sync.lastDataSyncTime}`;
  for (const objectName of sentObjects()) {
    const query = `SELECT Id FROM ${objectName} WHERE ${isNews}`;
    const deleted = await sync.http.findIfAllowed<{ Id: string }>(query, { resource: "queryAll" });
    if (!isToldOf || !deleted) await takeUntoldDeletions(sync, objectName);
    for (const batch of batchesOf(deleted ?? [])) {
      const known = selectFrom<string>(objectName, { Id: batch.map(({ Id }) => Id) });
      const rows = await execQuery<StoredRecord>({ query: known });
      if (rows.length === 0) continue;
      await noteLostEdits(sync, objectName, rows);
      await deleteRecords(rows.map(({ Id: id }) => ({ id, objectName })));
    }
  }
}

/**
 * Where the org doesn't tell of everything, as after a long holiday, the device asks for what it has, and only for the
 * ids, since nearly all are still there. What it refuses to list stays.
 */
async function takeUntoldDeletions(sync: SyncRun, objectName: string): Promise<void> {
  if (isHidden(sync.describe(objectName))) return;
  const stored = await readServerIds(
    `SELECT Id FROM ${sqlName(objectName)} WHERE Id NOT IN (${UNSENT_IDS_OF_EXPLORER})`,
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
