import { KLOR, packageName } from "#lib/utils";
import type { Ask } from "#modules/com.tarvonel.client.mvc/src/api";
import { execQuery } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import { selectFrom } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { isLocalId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import { noteDeleted } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import { SyncData, type WriteEdits } from "../edits/sync-data.ts";
import { SavingOperation } from "../explorer-operation.ts";
import { host } from "../host.ts";
import { ATTRIBUTE_OBJECTS, objectOf, type StoredRecord } from "../records.ts";
import type { DoomedRecord } from "../requests.ts";
import { storedAmong } from "../stored-tables.ts";
import { familyOf } from "../tree/family.ts";

type Name = "ASTERWELL.DELETE_RECORDS";

/**
 * Removes a node's record with everything below it, unless the org already has one of these records. The sync of an explorer with
 * a database of its own may remove any record; in the application's window, the org would lose it, too.
 */
export class DeleteRecords extends SavingOperation<Name> {
  protected override readonly failure = false;

  protected override async perform(asked: Ask<Name>): Promise<boolean> {
    if ("records" in asked) {
      if (host()) return false;
      await deleteRecords(asked.records);
      return true;
    }
    const { id: Id, nodeType } = asked.node;
    return SyncData.inTurn(async (write) => {
      const family = (await familyOf({ Id, nodeType })).map((each) => ({
        id: each.Id,
        objectName: objectOf(each.nodeType),
      }));
      const records = await withAttributes(family);
      if (!records.every(({ id }) => isLocalId(id))) return false;
      await remove(records, write);
      noteDeleted(records.map(({ id }) => id));
      return true;
    });
  }
}

/** Used by syncs, which may delete any record. */
export function deleteRecords(records: DoomedRecord[]): Promise<void> {
  return SyncData.inTurn(async (write) => remove(await withAttributes(records), write));
}

function remove(doomed: DoomedRecord[], write: WriteEdits): Promise<void> {
  const byId = new Map(doomed.map((record) => [record.id, record]));
  return write(
    [...byId.values()].map(({ id: Id, objectName }) => ({ objectName, operation: "delete", values: { Id } })),
  );
}

/** Machines are deleted with their technical attributes. Not every device has the tables for these. */
async function withAttributes(records: DoomedRecord[]): Promise<DoomedRecord[]> {
  const tables = await storedAmong(ATTRIBUTE_OBJECTS.map(packageName));
  const machine = { [packageName("SM_Installed_Product_Id__c")]: records.map(({ id }) => id) };
  const attributes = tables.map(async (objectName) => {
    const rows = await execQuery<StoredRecord>({ query: selectFrom<string>(objectName, machine) });
    return rows.map(({ Id: id }) => ({ id, objectName }));
  });
  return [...records, ...(await Promise.all(attributes)).flat()];
}

KLOR.Package("com.tarvonel.client.asterwell.offline.model.operations").Class("DeleteRecords", DeleteRecords);
