/**
 * The office may lock an order once it is completed, and then refuse its lines. So an order waits until its lines have gone,
 * except for lines that are stuck, such as refused ones.
 */

import { KLOR } from "#lib/utils";
import { joined, sql, sqlName } from "#lib/utils/sql";
import { isInUse } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/refusal-in";
import { readConflicts, type SyncRecords } from "../sync-step/change-log.ts";
import { describeOf, groupByObject, type SyncRecord } from "../sync-step/described-records.ts";
import { runSql } from "../sync-step/device-requests.ts";
import { beginEditsAt, findConflicts } from "../sync-step/server-changes.ts";
import { columnsOf } from "../sync-step/tables.ts";
import type { SyncStep } from "../sync-step.ts";
import { recordsAwaitingFiles } from "./awaited-files.ts";
import type { Facts } from "./plan.ts";
import type { UploadStep } from "./upload-step.ts";

/**
 * Reads the changed lines with their orders. A line that moves to another order is listed with both. The order is also looked
 * up in the line itself, since a line that was saved on a page of its own is logged without it. If the configuration doesn't
 * name the object of a deleted record, the deletion can't go, and nothing waits for it.
 */
export async function readChangedLines(step: SyncStep): Promise<NonNullable<Facts["lines"]>> {
  const [orders, lines] = ["Service_Order", "Service_Order_Line"].map(KLOR.getCustomObjectName) as [string, string];
  const isDeleted = sql`operation = 'delete'
    AND substr(Id, 1, 3) COLLATE BINARY IN (SELECT key_prefix FROM SFObjectDescribe)`;
  const before = sql`json_extract(nullif(old_values, ''), ${`$."${orders}"`})`;
  const logged = [sql`parent_id`, sql`iif(operation <> 'insert', ${before}, '')`].map(
    (header) =>
      sql`SELECT Id, ${header} AS header, ${isDeleted} AS isDeleted FROM ClientSyncLog WHERE record_type <> 'attachment'`,
  );
  if ((await columnsOf(step, lines))[orders]) {
    logged.push(
      sql`SELECT Id, ${sqlName(orders)}, 0 FROM ${sqlName(lines)} WHERE Id IN (SELECT Id FROM ClientSyncLog)`,
    );
  }
  return runSql(step, joined(logged, " UNION "));
}

/**
 * Fetches the orders that wait for their lines. The org may have changed their status when the lines arrived: that is no
 * conflict, and the technician's own status follows.
 */
export async function refreshWaitingHeaders(step: SyncStep): Promise<void> {
  const ids = Object.entries(step._getState("WAITING") ?? {}).flatMap(([id, reason]) => (reason === "lines" ? id : []));
  const field = KLOR.getCustomObjectName("Order_Status");
  const compare = async (records: SyncRecord[]) => {
    const isOwn = (record: SyncRecord) => record["LastModifiedById"] === step._getUserId() && field in record;
    await beginEditsAt(records.filter(isOwn).map(({ Id, [field]: status }) => ({ Id, [field]: status })));
    await findConflicts(step, records);
  };
  await step._commonSyncObjectRecords(await groupByObject(step, ids), "update.incremental", { compare });
}

/**
 * Sends a new order with the status that it was created with, if lines or files of it still have to follow. Returns the
 * present status by id, which is sent later. Other orders go at once as they are, since the office may take them away from the
 * technician when it gets them. If the server has refused an order, it is sent the other way the next time: the server may
 * have objected to its first status, or to a new order that is already completed. All orders go as they are if the technician
 * may not change them afterwards.
 */
export async function beginWithFirstStatus(step: UploadStep, found: SyncRecords): Promise<Record<string, SyncRecord>> {
  const field = KLOR.getCustomObjectName("Order_Status");
  const later: Record<string, SyncRecord> = {};
  const followed = Object.values(step._getState("UNSYNCABLE_RECORDS") ?? {}).flat();
  const awaited = new Set([...followed, ...(await recordsAwaitingFiles(step))]);
  const refused = await readConflicts(step, "insert");
  const isRefused = (id: string) => id in refused && !isInUse(refused[id]!.error_message);
  const isFollowed = (id: string) => awaited.has(id) !== isRefused(id);
  const orders = Object.keys(found.records).filter((id) => found.records[id]![field] && isFollowed(id));
  if (orders.length === 0) return later;
  const describe = await describeOf(step, KLOR.getCustomObjectName("Service_Order"));
  const isOpen = describe?.fields.find(({ name }) => name === field)?.["updateable"] !== false;
  if (describe?.["updateable"] === false || !isOpen) return later;
  for (const Id of orders) {
    const record = found.records[Id]!;
    const first = firstStatusIn(found.syncLogRecords[Id])[field];
    if (first === undefined || first === record[field]) continue;
    later[Id] = { Id, [field]: record[field] };
    if (first) record[field] = first;
    else delete record[field];
  }
  return later;
}

/** The status that a new order was created with, if that has changed since. */
export function firstStatusIn(logged: SyncRecords["syncLogRecords"][string] | undefined): Record<string, unknown> {
  const field = KLOR.getCustomObjectName("Order_Status");
  const first = KLOR.toObject<SyncRecord>(logged?.old_values || "{}")[field];
  return first === undefined ? {} : { [field]: first };
}
