import { packageField } from "#lib/utils";
import type { EventInfo, EventRecord } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import { platform } from "./platform.ts";

/** The events that can run on this device. */
export function supportedEvents(records?: EventRecord[] | null): EventInfo[] {
  return (records ?? [])
    .filter((record) => platform().isEventSupported(record as Record<string, unknown>))
    .map((record) => ({
      callType: packageField(record, "Event_Call_Type__c")!,
      target: packageField(record, "Target_Call__c")!,
      eventType: packageField(record, "Event_Type__c") ?? "",
      eventId: record.Id,
      eventRawData: record,
    }));
}
