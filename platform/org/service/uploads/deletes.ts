import type { Reply, SyncRequest } from "#org/service/envelope";
import type { Call } from "#org/service/sync-event";
import { Outcome } from "#org/service/uploads/outcome";

/** Deletes what the technician has deleted. Clients know success by this spelling. */
export function deleteRecords({ valueMap = [] }: SyncRequest, { crm }: Call): Reply {
  const outcome = new Outcome();
  const objects = valueMap.filter(({ key }) => key === "Object_Name");
  const answers = objects.map(({ value, valueMap: [fields] = [] }) => {
    const deleted: string[] = [];
    for (const id of fields?.valueMap?.map((each) => String(each.value)) ?? []) {
      outcome.attempt(id, () => {
        crm.remove(id);
        deleted.push(id);
      });
    }
    return { key: "Object_Name", value, valueMap: [{ key: "Sucess", values: deleted }] };
  });
  return { valueMap: [...answers, ...outcome.entries()] };
}
