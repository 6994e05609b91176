import type { Reply, SyncRequest } from "#org/service/envelope";
import type { Call } from "#org/service/sync-event";
import { Outcome } from "#org/service/uploads/outcome";

/**
 * Deletes the records that the technician has deleted. If the device never got a record's new id, it sends the local one.
 * "Sucess" is the spelling that clients expect.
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
        deleted.push(id, ...(inserted ? [inserted] : [])); // the device may know the record by either id
      });
    }
    return { key: "Object_Name", value, valueMap: [{ key: "Sucess", values: deleted }] };
  });
  return { valueMap: [...answers, ...outcome.entries()] };
}
