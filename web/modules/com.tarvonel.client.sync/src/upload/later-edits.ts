import { KLOR } from "#lib/utils";
import { sqlLiteral } from "#lib/utils/sql-literal";
import type { SyncRecord } from "../syncevent/described-records.ts";
import type { ObjectRequest } from "../syncevent/record-downloads.ts";
import type { SyncEvent } from "../syncevent.ts";

/**
 * The server may have taken a new record long ago, when its answer got lost, and then knows nothing of what the technician
 * has changed since. Compares new records, as they have just come back, with the changes that were logged after their
 * creation. Answers whether there are any that the server lacks; those stay in the log.
 */
export async function keepLaterEdits(step: SyncEvent, inserted: readonly ObjectRequest[]): Promise<boolean> {
  const received = (step._getState("TX_FETCH_RECORD_IDS") ?? {}) as Record<string, true>;
  const known: string[] = [];
  let areAllKnown = true;
  for (const { value, values } of inserted) {
    const changes = await step._initSQLServiceRequest<{ Id: string; new_values: string }>({
      query: `SELECT Id, new_values FROM ClientSyncLog WHERE operation = 'update' AND Id IN (${sqlLiteral(values)})`,
    });
    const ids = changes.map(({ Id }) => Id).filter((id) => received[id]);
    const records = new Map((await step._getRecordsByIds<SyncRecord>(value, ids)).map((row) => [row["Id"], row]));
    for (const { Id, new_values } of changes) {
      const record = records.get(Id);
      const unknown = record && Object.entries(KLOR.toObject<SyncRecord>(new_values)).filter(isMissingIn(record));
      if (unknown?.length === 0) known.push(Id);
      else areAllKnown = false;
      if (unknown?.length) await step._updateRecord(value, Object.fromEntries(unknown), Id);
    }
  }
  await step._deleteSyncRecord(known);
  return !areAllKnown;
}

function isMissingIn(record: SyncRecord) {
  return ([field, value]: [string, unknown]) => field in record && String(record[field] ?? "") !== String(value ?? "");
}
