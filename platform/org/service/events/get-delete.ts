/*
 * Pairs the ids of deleted records with a LAST_SYNC time read before the search, so that the time
 * doesn't lie after it.
 */
import { now, syncTime } from "#org/crm/times";
import { deletedRecords } from "#org/service/changes";
import { namedRecords } from "#org/service/id-lists";
import { RecordSet } from "#org/service/record-set";
import type { SyncEvent } from "#org/service/sync-event";

/** The records that were deleted by others. */
export const getDelete: SyncEvent = (call) => {
  const time = syncTime(now());
  return { valueMap: [{ key: "LAST_SYNC", value: time }, ...namedRecords(new RecordSet(deletedRecords(call)))] };
};
