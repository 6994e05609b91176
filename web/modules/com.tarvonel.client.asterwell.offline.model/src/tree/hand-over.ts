import { packageName } from "#lib/utils";
import { shareDescribe } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/describes";
import { execQuery } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import { selectFrom } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { baseIn, readEntries } from "../edits/own-log.ts";
import { SyncData } from "../edits/sync-data.ts";
import { type NodeType, objectOf, type StoredRecord } from "../records.ts";
import { ancestorsOf, LINKS } from "./family.ts";

const NODES: NodeType[] = ["ACCOUNT", "LOCATION", "SUBLOCATION", "IB"];

/**
 * Called before a record is removed without the records below it. These move up to the record above, or back to the place from
 * which they were moved. Otherwise new machines would wait forever for their place to reach the org.
 */
export async function handOver(objectName: string, recordId: string): Promise<void> {
  const [removed] = await recordsWith(objectName, "Id", recordId);
  const heir = String(removed?.[packageName("Parent__c")] ?? "");
  for (const [below, link, above] of LINKS) {
    if (objectOf(above) !== objectName) continue;
    const field = packageName(link);
    const isPlace = above === "LOCATION";
    await refer(objectOf(below), field, recordId, (id) => heir || (isPlace ? placeBefore(id, field) : ""));
  }
  if (objectName === objectOf("IB")) await refer(objectName, packageName("Top_Level__c"), recordId, topmostAbove);
  for (const { name, fields } of await Promise.all(NODES.map(objectOf).map(shareDescribe))) {
    const others = fields.filter(({ referenceTo }) => referenceTo?.includes(objectName));
    for (const field of others) await refer(name, field.name, recordId, () => "");
  }
}

/** Makes all records that refer to `from` refer to another record instead. */
async function refer(
  objectName: string,
  field: string,
  from: string,
  to: (recordId: string) => string | Promise<string>,
): Promise<void> {
  await SyncData.inTurn(async (write) => {
    const edits = (await recordsWith(objectName, field, from)).map(async ({ Id }) => ({
      objectName,
      operation: "update" as const,
      values: { Id, [field]: await to(Id) },
    }));
    await write(await Promise.all(edits));
  });
}

/** The record's place before it was moved. Empty for a new record. */
async function placeBefore(recordId: string, field: string): Promise<string> {
  const [entry] = await readEntries([recordId]);
  return String((entry && baseIn(entry))?.[field] ?? "");
}

/** Empty if the machine itself is the topmost one. */
async function topmostAbove(machineId: string): Promise<string> {
  const topmost = (await ancestorsOf(machineId)).at(-1)?.ids;
  return topmost && topmost !== machineId ? topmost : "";
}

function recordsWith(objectName: string, field: string, value: string): PromiseLike<StoredRecord[]> {
  return execQuery<StoredRecord>({ query: selectFrom<string>(objectName, { [field]: value }) });
}
