/*
 * Narrows the full set of calendar records down to those created since the device's last sync, and
 * sends their ids with the time at which this search began.
 */
import { now, syncTime } from "#org/crm/times";
import { lastSyncOf } from "#org/service/changes";
import { calendarRecords } from "#org/service/device-records";
import { namedRecords } from "#org/service/id-lists";
import { RecordSet } from "#org/service/record-set";
import type { SyncEvent } from "#org/service/sync-event";

/** New appointments and tasks, and new records that appointments refer to. */
export const getInsert: SyncEvent = (call) => {
  const time = syncTime(now());
  const since = lastSyncOf(call.request) ?? "";
  // Compares as text and includes records created at exactly that time.
  const created = [...calendarRecords(call)].filter(({ CreatedDate }) => String(CreatedDate) >= since);
  return { valueMap: [{ key: "LAST_SYNC", value: time }, ...namedRecords(new RecordSet(created))] };
};
