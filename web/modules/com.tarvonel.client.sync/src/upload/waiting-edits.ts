import { KLOR } from "#lib/utils";
import { sqlLiteral } from "#lib/utils/sql-literal";
import type { SyncRecord } from "../syncevent/described-records.ts";
import type { ObjectRequest } from "../syncevent/record-downloads.ts";
import type { SyncEvent } from "../syncevent.ts";

interface WaitingChange {
  Id: string;
  operation: "insert" | "update" | "delete";
  new_values: string;
}

/**
 * Downloads records without loss for the technician: what waits for upload is written over what has arrived. A record stays
 * as it is here when both sides have changed it, when it has been deleted here, or when it is to replace the server's as a
 * whole.
 */
export async function downloadAroundEdits(
  step: SyncEvent,
  changed: readonly ObjectRequest[],
  download: (wanted: ObjectRequest[]) => PromiseLike<unknown> = (wanted) =>
    step._commonSyncObjectRecords(wanted, "update.incremental"),
): Promise<void> {
  const requests = await step._filterGetUpdateObjectReqs([...changed]);
  const before = await waitingChanges(step, requests);
  const isExcluded = ({ operation, new_values }: WaitingChange) =>
    operation === "delete" || (operation === "update" && !new_values);
  const excluded = new Set(before.filter(isExcluded).map(({ Id }) => Id));
  const wanted = requests.map(({ value, values }) => ({ value, values: values.filter((id) => !excluded.has(id)) }));
  await download(wanted);
  // read once more: the technician may have gone on working
  for (const { Id, operation, new_values } of await waitingChanges(step, wanted)) {
    const values = new_values ? KLOR.toObject<SyncRecord>(new_values) : undefined;
    const object = wanted.find((request) => request.values.includes(Id))?.value;
    if (operation === "update" && values && object) await step._updateRecord(object, values, Id);
  }
}

/** Older ones first. */
async function waitingChanges(step: SyncEvent, requests: ObjectRequest[]): Promise<WaitingChange[]> {
  const ids = requests.flatMap(({ values }) => values);
  if (ids.length === 0) return [];
  const columns = `SELECT Id, operation, new_values`;
  const own = `Id IN (${sqlLiteral(ids)})`;
  return step._initSQLServiceRequest<WaitingChange>({
    query: `${columns} FROM ClientSyncLog WHERE ${own}
      UNION ALL ${columns} FROM ClientSuccSyncLog WHERE change_type = 'client' AND ${own}`,
  });
}
