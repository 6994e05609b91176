/** The office may lock an order that is completed, and then refuses its lines: these go first, also where they wait for others. */
import { KLOR } from "#lib/utils";
import { sqlLiteral } from "#lib/utils/sql-literal";
import type { SyncRecords } from "../syncevent/change-log.ts";
import type { SyncRecord } from "../syncevent/described-records.ts";
import type { ReferenceMap } from "./local-references.ts";
import type { SyncDataEvent } from "./sync-data-event.ts";

/** Headers of what has to wait for new records. */
export async function headersOfWaiting(step: SyncDataEvent): Promise<string[]> {
  const ids = Object.values(waitingFor(step)).flat();
  if (ids.length === 0) return [];
  const query = `SELECT DISTINCT parent_id AS Id FROM ClientSyncLog WHERE parent_id <> '' AND Id IN (${sqlLiteral(ids)})`;
  return (await step._initSQLServiceRequest<{ Id: string }>({ query })).map(({ Id }) => Id);
}

/**
 * New orders for which others wait begin with the status that they were made with. Answers by id the one that they have got
 * since. Where the server has refused an order, it gets all at once: the first status may be to blame.
 */
export async function beginWithFirstStatus(
  step: SyncDataEvent,
  found: SyncRecords,
): Promise<Record<string, SyncRecord>> {
  const field = KLOR.getCustomObjectName("Order_Status");
  const later: Record<string, SyncRecord> = {};
  const awaited = Object.keys(waitingFor(step)).filter((id) => found.records[id]);
  const refused = awaited.length > 0 ? await step._getSyncConflicts("insert") : {};
  for (const Id of awaited.filter((id) => !refused[id])) {
    const record = found.records[Id]!;
    const first = KLOR.toObject<SyncRecord>(found.syncLogRecords[Id]?.old_values || "{}")[field];
    if (!record[field] || first === undefined || first === record[field]) continue;
    later[Id] = { Id, [field]: record[field] };
    if (first) record[field] = first;
    else delete record[field];
  }
  return later;
}

/** By the id of a new record: those that refer to it. */
function waitingFor(step: SyncDataEvent): Record<string, string[]> {
  const references: ReferenceMap = step._getState("UNSYNCABLE_RECORDS") ?? {};
  const awaited = Object.entries(references).filter(([, items]) => items.some((item) => "isInsert" in item));
  return Object.fromEntries(
    awaited.map(([id, items]) => [id, items.flatMap((item) => ("recId" in item ? item.recId : []))]),
  );
}
