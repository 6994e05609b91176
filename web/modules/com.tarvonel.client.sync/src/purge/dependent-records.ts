/*
 * Deletes what belonged to records that are no longer on the device. Checklists are deleted here,
 * while attributes and measurements are left to extensions. Checklists and installed products are
 * judged by whether the owner's id is still in its table, so this has to run after the old records
 * are purged, or their dependents would stay until the next purge.
 */
import { KLOR } from "#lib/utils";
import { joined, sql, sqlName } from "#lib/utils/sql";
import { deleteFrom } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { runExtension } from "../extensions/run-extension.ts";
import { readIds } from "../sync-step/described-records.ts";
import { runSql, trySql } from "../sync-step/device-requests.ts";
import type { SyncStep } from "../sync-step.ts";
import { PENDING_IDS } from "../utils/pending-work.ts";

/** Deletes the checklists of records that are gone. */
export async function purgeChecklists(step: SyncStep): Promise<void> {
  if (!step.getSyncManager().isChecklistEnabled()) return;
  const checklists = sqlName(KLOR.getCustomObjectName("Checklist"));
  const recordId = sqlName(KLOR.getCustomObjectName("What_Id"));
  // Checklists can belong to records of several objects, which the first three characters of an id
  // tell apart: "a0L1" gives "a0L". The comparison is binary because "a0l" may be another object.
  const objects = await runSql<{ object_name: string }>(
    step,
    sql`SELECT object_name FROM SFObjectDescribe
      WHERE key_prefix COLLATE BINARY IN (SELECT DISTINCT substr(${recordId}, 1, 3) FROM ${checklists})`,
  );
  // Without a known object there is no table to compare with, and the union below would be empty
  // and not valid SQL.
  if (objects.length === 0) return;
  const records = joined(
    objects.map(({ object_name }) => sql`SELECT Id FROM ${sqlName(object_name)}`),
    " UNION ",
  );
  const Id = await readIds(
    step,
    sql`SELECT Id FROM ${checklists} WHERE ${recordId} NOT IN (${records}) AND Id NOT IN (${PENDING_IDS})`,
  );
  if (Id.length === 0) return;
  // The log entries go in the same request, so that they don't go on naming deleted checklists.
  const tables = ["ClientSyncLog", "ClientSyncConflict", "ClientSuccSyncLog", "ClientDataOnDemand"] as const;
  await trySql(step, {
    queryArray: [
      sql`DELETE FROM ${checklists} WHERE Id IN (${Id})`,
      ...tables.map((table) => deleteFrom<string>(table, { Id })),
    ],
  });
}

/** Deletes the attributes of products that are gone, but doesn't wait until that is done. */
export async function purgeProductAttributes(step: SyncStep): Promise<void> {
  void runExtension(step, "PurgeGrvTechnicalAttributeRelatedRecords", { syncEvent: step });
}

/** Deletes the attributes of installed products that are gone, and what was measured there. */
export async function purgeInstalledBase(step: SyncStep): Promise<void> {
  step.__logger.info("deleting IB related records from SM_IB_Attributes_History Table");
  const tables = ["SM_IB_Attributes_History", "SM_IB_Attributes_Template_Instance"].map(KLOR.getCustomObjectName);
  const products = sqlName(KLOR.getCustomObjectName("Installed_Product"));
  const column = sqlName(KLOR.getCustomObjectName("SM_Installed_Product_Id"));
  // Both tables may name the same product, which is then handed on once.
  const ids = new Set<string>();
  for (const table of tables) {
    // Pending rows don't report their product, but another row may: the extension still has to
    // spare them.
    const gone = readIds(
      step,
      sql`SELECT DISTINCT ${column} AS Id FROM ${sqlName(table)}
      WHERE ${column} NOT IN (SELECT Id FROM ${products}) AND Id NOT IN (${PENDING_IDS})`,
    );
    for (const id of await gone.catch(() => [])) ids.add(id); // the device may have only one of the tables
  }
  if (ids.size > 0) await runExtension(step, "PurgeIBRelatedRecords", { ibRecordIds: [...ids], context: step });
}
