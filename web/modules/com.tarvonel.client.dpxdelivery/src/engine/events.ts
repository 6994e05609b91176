import { KLOR, packageField } from "#lib/utils";
import type { EventInfo, EventRecord } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";

/** The events that can run on this device. */
export function supportedEvents(records?: EventRecord[] | null): EventInfo[] {
  const hooks = KLOR.getClient().getServiceInstance("com.tarvonel.client.platformspecifics")!;
  return (records ?? [])
    .filter((record) => hooks.isEventSupported(record as Record<string, unknown>))
    .map((record) => ({
      callType: packageField(record, "Event_Call_Type__c")!,
      target: packageField(record, "Target_Call__c")!,
      eventType: packageField(record, "Event_Type__c") ?? "",
      eventId: record.Id,
      eventRawData: record,
    }));
}
