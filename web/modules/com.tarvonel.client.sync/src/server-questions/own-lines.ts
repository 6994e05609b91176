import { sql, sqlName } from "#lib/utils/sql";
import { batchesOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/batches";
import { packageEvent } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/fields/event-fields";
import { queryLiteral } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query-literal";
import { sendInEverSmallerParts } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/ever-smaller-parts";
import type { ServerReply } from "../api.ts";
import { selectOwnLines, wholeOwners } from "../download/belonging-records.ts";
import type { SyncRecord } from "../sync-step/described-records.ts";
import { RECORDS_PER_REQUEST, recordsIn } from "../sync-step/record-downloads.ts";
import { serviceDataToObject } from "../sync-step/service-data.ts";
import { askDevice, askServer, queryServer } from "../utils/requests.ts";
import type { RecordGroup } from "./server-record.ts";

interface LineKind {
  name: string;
  /** The field that names the record to which the lines belong. */
  field: string;
}

/**
 * Fetches the lines that the server doesn't send with their record: those of cases, and those of the office's own objects.
 * Without them pages would show no lines, and save a sum of zero. Only the package's own lines come with their work order.
 */
export async function fetchOwnLines(recordId: string, objectName: string): Promise<RecordGroup[]> {
  const kinds = await readOwnKinds(objectName);
  return (await Promise.all(kinds.map(({ name, field }) => fetchLines(name, field, recordId)))).flat();
}

/** Finds the lines of these kinds that the device has. Returns their ids for each object. */
export async function findOwnLines(recordId: string, objectName: string): Promise<{ name: string; ids: string[] }[]> {
  const find = async ({ name, field }: LineKind) => {
    const query = sql`SELECT Id FROM ${sqlName(name)} WHERE ${sqlName(field)} = ${recordId}`;
    return { name, ids: (await askDevice<{ Id: string }[]>({ query })).map(({ Id }) => Id) };
  };
  return Promise.all((await readOwnKinds(objectName)).map(find));
}

/**
 * Reads which objects a record's page lists as lines. Appointments and tasks don't count: the calendar and the list of tasks
 * show all that are on the device, so those of colleagues would look like the technician's own. Nor do a customer's orders
 * and machines count: there may be thousands, and each has lines of its own.
 */
function readOwnKinds(objectName: string): Promise<LineKind[]> {
  const isWhole = wholeOwners().includes(objectName);
  const withLines = sql`SELECT owner.object_name
    FROM SFProcessComponent AS line JOIN SFProcessComponent AS owner USING (process_id)
    WHERE line.component_type = 'TARGETCHILD' AND owner.component_type = 'TARGET'`;
  const isLine = sql`name NOT IN (${["Event", packageEvent(), "Task"]})`;
  const isWanted = isWhole ? isLine : sql`${isLine} AND name NOT IN (${withLines})`;
  const query = sql`SELECT name, field FROM (${selectOwnLines([objectName])}) WHERE ${isWanted}`;
  return askDevice<LineKind[]>({ query });
}

async function fetchLines(name: string, field: string, recordId: string): Promise<RecordGroup[]> {
  const query = `SELECT Id FROM ${name} WHERE ${field} = ${queryLiteral(recordId)}`;
  const { records } = await queryServer<{ Id: string }>(query);
  const groups: RecordGroup[] = [];
  for (const batch of batchesOf(records, RECORDS_PER_REQUEST)) {
    const ids = batch.map(({ Id }) => Id);
    groups.push({ name, records: await fetchRecords(name, ids) });
  }
  return groups;
}

/** Fetches the records in ever smaller parts if they are too much for the memory of the server's own code. */
async function fetchRecords(name: string, ids: string[]): Promise<SyncRecord[]> {
  const records: SyncRecord[] = [];
  const fetch = async (values: readonly string[]): Promise<string | undefined> => {
    const valueMap = [{ key: "TX_OBJECT", value: name, values: [...values] }];
    const data = { eventType: "SYNC", eventName: "TX_FETCH", valueMap };
    try {
      const reply = await askServer<ServerReply>({ methodName: "DataSyncRequest", data });
      records.push(...recordsIn(serviceDataToObject(reply)[0]));
    } catch (error) {
      if (values.length > 1 && JSON.stringify(error).includes("APEX_ERROR")) return "APEX_ERROR";
      throw error;
    }
  };
  await sendInEverSmallerParts(ids, fetch, async () => undefined);
  return records;
}
