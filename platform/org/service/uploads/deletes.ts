import type { Reply, SyncRequest } from "#org/service/envelope";
import type { Call } from "#org/service/sync-event";
import { Outcome } from "#org/service/uploads/outcome";

/**
 * Deletes what the technician has deleted, also by a local id when the answer with the org's own got lost. Clients know
 * success by this spelling.
 */
export function deleteRecords({ valueMap = [] }: SyncRequest, { crm, state }: Call): Reply {
  const outcome = new Outcome();
  const objects = valueMap.filter(({ key }) => key === "Object_Name");
  const answers = objects.map(({ value, valueMap: [fields] = [] }) => {
    const deleted: string[] = [];
    for (const id of fields?.valueMap?.map((each) => String(each.value)) ?? []) {
      outcome.attempt(id, () => {
        const inserted = state.insertBook.find(crm.author, id);
        crm.remove(inserted ?? id, { isTakenBack: Boolean(inserted) });
        deleted.push(id, ...(inserted ? [inserted] : [])); // the device may hold it under either
      });
    }
    return { key: "Object_Name", value, valueMap: [{ key: "Sucess", values: deleted }] };
  });
  return { valueMap: [...answers, ...outcome.entries()] };
}
