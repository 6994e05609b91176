import { deleteFrom } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import type { SyncEvent } from "../syncevent.ts";

/** Deletes records that the server has no more, and everything that was still to be done with them. */
export async function forgetRecords(step: SyncEvent, objectName: string, ids: string[]): Promise<void> {
  if (ids.length === 0) return;
  await step._deleteRecord(objectName, ids);
  if (objectName === "Attachment") await step._deleteRecord("SFAttachments", ids);
  await settle(step, ids, true);
  await step._deleteRecentItems(ids);
  await step._deleteWebserviceActionsLog(ids);
}

/** Both sides agree on these records: nothing waits any more, and there is nothing to decide. */
export async function settle(step: SyncEvent, ids: readonly string[], isAlsoWaiting = false): Promise<void> {
  if (ids.length === 0) return;
  const tables = ["ClientSyncLog", "ClientSyncConflict", ...(isAlsoWaiting ? ["ClientSuccSyncLog"] : [])];
  const queryArray = tables.map((table) => deleteFrom<string>(table, { Id: ids }));
  await step._initSQLServiceRequest({ queryArray, doRollBack: true });
}
