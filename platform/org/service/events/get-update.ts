import { changedInCalendar } from "#org/service/changes";
import { remainingEvents } from "#org/service/device-records";
import { textOf } from "#org/service/envelope";
import { namedRecords } from "#org/service/id-lists";
import type { SyncEvent } from "#org/service/sync-event";

/** Changed appointments and tasks with the records that they refer to, and the appointments that the device keeps. */
export const getUpdate: SyncEvent = (call) => ({
  valueMap: [
    // the next sync asks for changes since the start of this one, so that none are lost in between
    { key: "LAST_SYNC", value: textOf(call.request.valueMap, "LAST_SYNC_TIME") ?? "" },
    ...namedRecords(changedInCalendar(call), remainingEvents(call)),
  ],
});
