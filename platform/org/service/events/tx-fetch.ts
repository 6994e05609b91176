import { objectOf } from "#org/crm/objects";
import { entryOf } from "#org/service/envelope";
import { recordText } from "#org/service/record-text";
import type { SyncEvent } from "#org/service/sync-event";

/** Sends the requested records. The device may delete those that were deleted or hidden in the org. */
export const txFetch: SyncEvent = ({ request, crm }) => {
  const { value: object, values: ids = [] } = entryOf(request.valueMap, "TX_OBJECT") ?? {};
  const records = ids.flatMap((id) => crm.find(id) ?? []).filter(({ Id }) => objectOf(Id)?.name === object);
  const found = new Set(records.map(({ Id }) => Id));
  const gone = ids.filter((id) => !found.has(id));
  return {
    valueMap: [
      { values: records.map((record) => recordText(crm, record)) },
      ...(gone.length > 0 ? [{ key: "SAFE_TO_DELETE", valueMap: [{ key: String(object), values: gone }] }] : []),
    ],
  };
};
