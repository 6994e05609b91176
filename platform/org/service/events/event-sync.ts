import { now, syncTime } from "#org/crm/times";
import { calendarRecords } from "#org/service/device-records";
import { namedRecords } from "#org/service/id-lists";
import type { SyncEvent } from "#org/service/sync-event";

/** All appointments and tasks, with the records that they refer to. */
export const eventSync: SyncEvent = (call) => {
  const time = syncTime(now());
  return { valueMap: [{ key: "LAST_SYNC", value: time }, ...namedRecords(calendarRecords(call).naming("Event"))] };
};
