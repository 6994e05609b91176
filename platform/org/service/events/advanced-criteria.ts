import type { CrmRecord } from "#org/crm/records";
import { changedBelongings, deletedRecords, idsOf } from "#org/service/changes";
import { leavesServer } from "#org/service/device-records";
import { entryOf } from "#org/service/envelope";
import type { SyncEvent } from "#org/service/sync-event";

/** The changed files of all records on the device, and the files that were deleted. */
export const advancedCriteria: SyncEvent = (call) => {
  const handled = new Set(entryOf(call.request.valueMap, "PARTIAL_EXECUTED_OBJECT")?.values);
  const files = changedBelongings(["Attachment"], "ParentId", call).filter(
    (file) => leavesServer(file) && !handled.has(file.Id),
  );
  const deleted = deletedRecords(call).filter(({ Id }) => Id.startsWith("00P") && !handled.has(Id));

  const { pageSize } = call.state.switches;
  const page = files.slice(0, pageSize);
  const isPhoto = ({ ContentType }: CrmRecord) => String(ContentType).startsWith("image");
  // the office has one criterion for photos and one for other files: each has a list of its own
  const chosen = [page.filter(isPhoto), page.filter((file) => !isPhoto(file))];
  return {
    valueMap: [
      ...chosen.map((each) => ({ key: "Attachment", values: idsOf(each) })),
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
