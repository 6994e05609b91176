/** Gives new records the ids by which the org knows them, wherever the device refers to them. */
import { packageName } from "#lib/utils";
import { sqlLiteral } from "#lib/utils/sql-literal";
import { ATTRIBUTE_OBJECTS } from "#modules/com.tarvonel.client.asterwell.offline.model/src/records";
import { deleteFrom, replaceIds } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { dataObjects, type SyncRun } from "../sync-run.ts";

export interface TakenRecord {
  localId: string;
  serverId: string;
  /** When the record was last changed before it was sent. */
  changedAt: string;
}

export function replacingStatements(sync: SyncRun, objectName: string, taken: readonly TakenRecord[]): string[] {
  if (taken.length === 0) return [];
  const localIds = taken.map(({ localId }) => localId);
  const unchanged = taken.map(({ localId, changedAt }) => `(${sqlLiteral([localId, changedAt])})`);
  return [
    // one that was refused before may have got there all the same, by a sending without an answer: as it was then
    `DELETE FROM ClientSyncLog WHERE Id IN (${sqlLiteral(localIds)}) AND (Fields = '{}'
      OR (Id, LastModifiedDate) IN (VALUES ${unchanged}) AND Id NOT IN (SELECT Id FROM ClientSyncConflict))`,
    // what was typed since changes what the org has
    ...["ClientSyncLog", "ClientSyncLogTransient"].map((log) => replaceIds(log, "Id", taken, "Operation = 'update'")),
    deleteFrom("ClientSyncConflict", { Id: localIds }),
    deleteFrom("SyncDependentLog", { local_id: localIds }),
    ...placesOfIds(sync, objectName).map(([table, column]) => replaceIds(table, column, taken)),
  ];
}

function placesOfIds(sync: SyncRun, objectName: string): [table: string, column: string][] {
  const references = dataObjects().flatMap((table) =>
    sync
      .describe(table)
      .fields.filter(({ type, referenceTo }) => type === "reference" && referenceTo?.includes(objectName))
      .map(({ name }): [string, string] => [table, name]),
  );
  const attributes = ATTRIBUTE_OBJECTS.map((table): [string, string] => [
    packageName(table),
    packageName("SM_Installed_Product_Id__c"),
  ]);
  return [
    [objectName, "Id"],
    ...references,
    ...attributes,
    ["SFRecordName", "Id"],
    ["RecordName", "Id"],
    ["SyncDependentLog", "parent_record_id"],
  ];
}
