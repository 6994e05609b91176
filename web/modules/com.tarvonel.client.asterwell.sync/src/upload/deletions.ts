import { handOver } from "#modules/com.tarvonel.client.asterwell.offline.model/src/hand-over";
import { deleteRecords } from "#modules/com.tarvonel.client.asterwell.offline.model/src/operations/delete-records";
import { currentIdOf } from "#modules/com.tarvonel.client.asterwell.offline.model/src/utils/sync-data";
import { batchesOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/batches";
import { execQuery } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import { selectFrom } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { isLocalId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import type { SyncRun } from "../sync-run.ts";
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
export async function takeDeletions(sync: SyncRun): Promise<void> {
  for (const objectName of sentObjects()) {
    const query = `SELECT Id FROM ${objectName} WHERE IsDeleted = true AND LastModifiedDate > ${sync.lastDataSyncTime}`;
    const deleted = await sync.http.findAllowed<{ Id: string }>(query, { resource: "queryAll" });
    for (const batch of batchesOf(deleted)) {
      const known = selectFrom<string>(objectName, { Id: batch.map(({ Id }) => Id) });
      const rows = await execQuery<{ Id: string }>({ query: known });
      if (rows.length > 0) await deleteRecords(rows.map(({ Id: id }) => ({ id, objectName })));
    }
  }
}
