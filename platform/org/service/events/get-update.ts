import { changedInCalendar } from "#org/service/changes";
import { remainingEvents } from "#org/service/device-records";
import { textOf } from "#org/service/envelope";
import { namedRecords } from "#org/service/id-lists";
import type { SyncEvent } from "#org/service/sync-event";

/** What has changed around the calendar, and which appointments the device keeps. */
export const getUpdate: SyncEvent = (call) => ({
  valueMap: [
    // the next sync begins where this one did, so that nothing in between is lost
    { key: "LAST_SYNC", value: textOf(call.request.valueMap, "LAST_SYNC_TIME") ?? "" },
    ...namedRecords(changedInCalendar(call), remainingEvents(call)),
  ],
});
