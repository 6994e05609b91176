import { KLOR, packageName } from "#lib/utils";
import type { Ask } from "#modules/com.tarvonel.client.mvc/src/api";
import { shareDescribe } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/describes";
import { execQuery } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import { selectFrom } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { changeLog, currentIdOf } from "../edits/change-log.ts";
import { newIdFor } from "../edits/new-ids.ts";
import { SyncData, type WriteEdits } from "../edits/sync-data.ts";
import { SavingOperation } from "../explorer-operation.ts";
import { readRows } from "../read-rows.ts";
import { objectOf, type StoredRecord } from "../records.ts";
import type { Values } from "../requests.ts";
import { familyOf } from "../tree/family.ts";

/** A clone is another machine of the same kind in the same place: it has its own serial number and its own dates. */
const COPIED = ["Site__c", "Sub_Location__c", "Company__c", "Product__c", "Parent__c", "Top_Level__c"];
const COPIED_AS_NAMED = ["Name", "Category__c", "DeviceType2__c", "Brand2__c"];

/**
 * Puts a copy of a record beside it, with copies of all parts of a machine if asked. Makes none if only the office may create
 * such records.
 */
export class CloneRecord extends SavingOperation<"ASTERWELL.CLONE_RECORD"> {
  protected override async perform({
    targetId,
    objectName,
    cascade,
  }: Ask<"ASTERWELL.CLONE_RECORD">): Promise<StoredRecord | undefined> {
    if ((await shareDescribe(objectName))["createable"] === false) return undefined;
    const isWhole = cascade && objectName === objectOf("IB");
    const [copy] = await SyncData.inTurn(async (write) => {
      const family = isWhole ? await familyOf({ Id: targetId, nodeType: "IB" }) : [{ Id: currentIdOf(targetId) }];
      const ids = family.map((member) => member.Id);
      return cloneAll(objectName, ids, write);
    });
    // the copy is stored already: a technician who saw a failure would make another
    const [stored = copy] = await readRows(selectFrom<string>(objectName, { Id: copy?.Id }));
    return stored;
  }
}

export class CloneMultipleRecords extends SavingOperation<"ASTERWELL.CLONE_MULTIPLE_RECORDS"> {
  protected override async perform({
    objectName,
    recordIds,
  }: Ask<"ASTERWELL.CLONE_MULTIPLE_RECORDS">): Promise<undefined> {
    const clone = (id: string) => SyncData.inTurn((write) => cloneAll(objectName, [currentIdOf(id)], write));
    await Promise.all(recordIds.map(clone));
  }
}

/**
 * References between the originals become references between the copies. The first copy is put beside its original. Returns the
 * copies in the order of the ids.
 */
async function cloneAll(objectName: string, recordIds: string[], write: WriteEdits): Promise<StoredRecord[]> {
  const query = selectFrom<string>(objectName, { Id: recordIds.flatMap(changeLog().allIdsOf) });
  const rows = await execQuery<StoredRecord>({ query });
  const copyIds = await Promise.all(recordIds.map(() => newIdFor(objectName)));
  // a sync may have given the originals new ids meanwhile
  const originals = new Map(rows.map((row) => [currentIdOf(row.Id), row]));
  const newIds = new Map(recordIds.map((id, at) => [currentIdOf(id), copyIds[at]!]));
  if (originals.size < newIds.size) throw new Error("A record that is to be cloned isn't on this device");
  const fields = objectName === objectOf("IB") ? [...COPIED_AS_NAMED, ...COPIED.map(packageName)] : undefined;
  const copies = [...newIds].map(([id, Id], at) => {
    const copied = Object.entries(originals.get(id)!).filter(([name]) => !fields || fields.includes(name));
    const referTo = (name: string, value: unknown) => {
      const copyId = newIds.get(currentIdOf(String(value)));
      // the machine named as topmost may itself be a part: copies that refer to each other could never be sent
      const isAbove = name === packageName("Parent__c") || copyId === copyIds[0];
      return at > 0 && copyId && isAbove ? copyId : value;
    };
    const values = copied.map(([name, value]) => [name, referTo(name, value)]);
    return { ...(Object.fromEntries(values) as Values), Id };
  });
  await write(copies.map((values) => ({ objectName, operation: "insert", values })));
  return copies as StoredRecord[];
}

const operations = KLOR.Package("com.tarvonel.client.asterwell.offline.model.operations");
operations.Class("CloneRecord", CloneRecord);
operations.Class("CloneMultipleRecords", CloneMultipleRecords);
