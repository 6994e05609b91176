/** The office may lock an order that is completed, and then refuses its lines: these go first, also where they wait for others. */
import { KLOR } from "#lib/utils";
import { sqlLiteral } from "#lib/utils/sql-literal";
import { isInUse } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/refusal-in";
import { sqlName } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import type { SyncRecords } from "../syncevent/change-log.ts";
import type { SyncRecord } from "../syncevent/described-records.ts";
import type { SyncEvent } from "../syncevent.ts";
import { recordsAwaitingFiles } from "./awaited-files.ts";
import type { ReferenceMap } from "./local-references.ts";
import type { SyncDataEvent } from "./sync-data-event.ts";

declare module "../api.ts" {
  interface RunState {
    /** New orders that the server has got with their first status: the last one follows. */
    BEGUN_ORDERS?: string[];
  }
}

/**
 * Headers of what has to wait for new records. A whole record would also overwrite what the org's own code makes of it for its
 * lines: there they wait for all of these.
 */
export async function headersOfWaiting(step: SyncDataEvent): Promise<string[]> {
  const waiting = `Id IN (${sqlLiteral(Object.values(waitingFor(step)).flat())})`;
  return headersOf(step, step._getState("IsFieldMergeEnabled") ? waiting : "record_type <> 'attachment'");
}

/** Of lines that have yet to go up. Those that are saved on pages of their own are logged without their header. */
export async function headersOf(step: SyncEvent, isWanted = "true"): Promise<string[]> {
  const [orders, lines] = ["Service_Order", "Service_Order_Line"].map(KLOR.getCustomObjectName) as [string, string];
  const headers = [`SELECT parent_id AS Id FROM ClientSyncLog WHERE ${isWanted}`];
  if ((await step._getColumns(lines))?.[orders]) {
    const logged = `SELECT Id FROM ClientSyncLog WHERE ${isWanted}`;
    headers.push(`SELECT ${sqlName(orders)} FROM ${sqlName(lines)} WHERE Id IN (${logged})`);
  }
  const rows = await step._initSQLServiceRequest<{ Id: string }>({ query: headers.join(" UNION "), isVital: true });
  return rows.map(({ Id }) => Id);
}

/** By now the org may have changed them for their lines. That is no question, and what is sent of them goes on from there. */
export async function refreshWaitingHeaders(step: SyncEvent): Promise<void> {
  const ids = step._getState("WAITING_HEADERS") ?? [];
  for (const prefix of new Set(ids.map((id) => id.slice(0, 3)))) {
    const object = await step._describeObjectByKeyPrefix(prefix);
    const values = ids.filter((id) => id.startsWith(prefix));
    if (object) await step._refreshRecordsFromServer([{ value: object.name, values }]);
  }
}

/**
 * New orders for which lines wait, or files, begin with the status that they were made with. The others go at once as they are: the
 * office may take them from the technician when it gets them. Answers by id the status that they have got since. What the server
 * has refused goes the other way the next time: the first status may be to blame, or that a new order is completed already. All goes
 * at once where the technician may not change what it has.
 */
export async function beginWithFirstStatus(
  step: SyncDataEvent,
  found: SyncRecords,
): Promise<Record<string, SyncRecord>> {
  const field = KLOR.getCustomObjectName("Order_Status");
  const later: Record<string, SyncRecord> = {};
  const followed = Object.entries(waitingFor(step)).flatMap(([id, others]) => (others.length > 0 ? id : []));
  const awaited = new Set([...followed, ...(await recordsAwaitingFiles(step))]);
  const refused = await step._getSyncConflicts("insert");
  const isRefused = (id: string) => id in refused && !isInUse(refused[id]!.error_message);
  const isFollowed = (id: string) => awaited.has(id) !== isRefused(id);
  const orders = Object.keys(found.records).filter((id) => found.records[id]![field] && isFollowed(id));
  if (orders.length === 0) return later;
  const describe = await step._describeObjectByName(KLOR.getCustomObjectName("Service_Order"));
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

/** The status that a new order was made with, where it has another by now. */
export function firstStatusIn(logged: SyncRecords["syncLogRecords"][string] | undefined): Record<string, unknown> {
  const field = KLOR.getCustomObjectName("Order_Status");
  const first = KLOR.toObject<SyncRecord>(logged?.old_values || "{}")[field];
  return first === undefined ? {} : { [field]: first };
}

/** By the id of a new record: those that refer to it. */
function waitingFor(step: SyncDataEvent): Record<string, string[]> {
  const references: ReferenceMap = step._getState("UNSYNCABLE_RECORDS") ?? {};
  const awaited = Object.entries(references).filter(([, items]) => items.some((item) => "isInsert" in item));
  return Object.fromEntries(
    awaited.map(([id, items]) => [id, items.flatMap((item) => ("recId" in item ? item.recId : []))]),
  );
}
