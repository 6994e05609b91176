import type { Crm } from "#org/crm/crm";
import { entryOf } from "#org/service/envelope";
import type { SyncEvent } from "#org/service/sync-event";

/** Accepts documents for printing, and names those that were printed before, in case that answer got lost. */
export const submitDocument: SyncEvent = ({ request, crm }) => {
  const finished = (key: string) => entryOf(request.valueMap, key)?.values?.filter((id) => isGone(id, crm)) ?? [];
  return {
    valueMap: [
      { key: "HTMLID", values: finished("HTMLID") },
      { key: "DELETE_ID", values: finished("SIGNATURE") },
      { key: "STATUS", value: "SUBMITTED" },
    ],
  };
};

export function isGone(id: string, crm: Crm): boolean {
  return crm.find(id) === undefined;
}
