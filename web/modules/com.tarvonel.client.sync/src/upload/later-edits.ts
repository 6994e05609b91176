import { KLOR } from "#lib/utils";
import { sqlLiteral } from "#lib/utils/sql-literal";
import type { SyncRecord } from "../syncevent/described-records.ts";
import type { SyncEvent } from "../syncevent.ts";

/**
 * The server may have taken a new record long ago, when its answer got lost, and then knows nothing of what the technician
 * has changed since. Compares new records, as the server has just sent them back, with the changes that were logged after
 * their creation. Answers whether there are any that the server lacks; those stay in the log.
 */
export async function keepLaterEdits(
  step: SyncEvent,
  ids: readonly string[],
  received: readonly SyncRecord[],
): Promise<boolean> {
  const changes = await step._initSQLServiceRequest<{ Id: string; new_values: string }>({
    query: `SELECT Id, new_values FROM ClientSyncLog WHERE operation = 'update' AND Id IN (${sqlLiteral(ids)})`,
  });
  const records = new Map(received.map((record) => [record["Id"], record]));
  const known = changes.filter(({ Id, new_values }) => {
    const record = records.get(Id);
    return record && !Object.entries(KLOR.toObject<SyncRecord>(new_values)).some(isMissingIn(record));
  });
  await step._deleteSyncRecord(known.map(({ Id }) => Id));
  return known.length < changes.length;
}

function isMissingIn(record: SyncRecord) {
  return ([field, value]: [string, unknown]) => field in record && String(record[field] ?? "") !== String(value ?? "");
}
