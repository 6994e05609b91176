import { deletedRecords, heldRecords, lastSyncOf } from "#org/service/changes";
import { entryOf } from "#org/service/envelope";
import type { SyncEvent } from "#org/service/sync-event";
import { leavesServer } from "#org/service/wanted";

/** The files of all records that the device holds, and those that are gone. */
export const advancedCriteria: SyncEvent = (call) => {
  const { request, crm, state } = call;
  const since = lastSyncOf(request) ?? "";
  const continued = entryOf(request.valueMap, "PARTIAL_EXECUTED_OBJECT");
  const handled = new Set(continued?.values);
  const parents = Array.from(heldRecords(call), ({ Id }) => Id);
  const files = crm
    .whereAny("Attachment", "ParentId", parents)
    .filter(leavesServer)
    .filter(({ Id, LastModifiedDate }) => !handled.has(Id) && String(LastModifiedDate) >= since);
  const deleted = deletedRecords(call).filter(({ Id }) => Id.startsWith("00P") && !handled.has(Id));

  const { pageSize } = state.switches;
  const idsOf = (records: { Id: string }[]) => records.map(({ Id }) => Id);
  return {
    valueMap: [
      { key: "Attachment", values: idsOf(files.slice(0, pageSize)) },
      { key: "DELETE", valueMap: [{ key: "Attachment", values: idsOf(deleted) }] },
      ...(files.length > pageSize
        ? [
            { key: "CALL_BACK", value: "true" },
            { key: "PARTIAL_EXECUTED_OBJECT", value: "Attachment" },
          ]
        : []),
    ],
  };
};
