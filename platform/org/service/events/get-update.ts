import { readMoment } from "#org/crm/times";
import { textOf } from "#org/service/envelope";
import { namedRecords } from "#org/service/id-lists";
import type { SyncEvent } from "#org/service/sync-event";
import { calendarRecords, changedSince, remainingEvents } from "#org/service/wanted";

/** What has changed around the calendar, and which appointments the device keeps. */
export const getUpdate: SyncEvent = (call) => {
  const since = textOf(call.request.valueMap, "LAST_SYNC_TIME") ?? "";
  const changed = changedSince(readMoment(since), calendarRecords(call), call.crm);
  return {
    // the next sync begins where this one did, so that nothing in between is lost
    valueMap: [{ key: "LAST_SYNC", value: since }, ...namedRecords(changed, remainingEvents(call))],
  };
};
