/*
 * Narrows event records to those the platform can run, reshapes them, and hands a list of such
 * events to the delivery engine with the page's current data and metadata. The two functions share
 * no state: a caller passes the result of the first to the second, whole or in part.
 */
import { type Outcome, packageField } from "#lib/utils";
import { request } from "#modules/com.tarvonel.client.mvc/src/api";
import type { EventInfo, EventRecord } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import type { DPXPageMetaModel } from "./page-meta-model.ts";
import { platform } from "./platform.ts";

/** The events that can run on this device. */
export function supportedEvents(records?: EventRecord[] | null): EventInfo[] {
  // A missing list gives an empty one. An absent event type becomes an empty text, while call type
  // and target are passed on unchecked.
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

/** Runs events on a page. With `bypassSave` the caller takes care of the editors and the formulas. */
export function runEvents(
  page: DPXPageMetaModel,
  events: EventInfo[],
  { bypassSave }: { bypassSave?: boolean } = {},
): Outcome<undefined> {
  const deliveryEngine = page.getDeliveryEngine();
  const { processId, nextStepId } = deliveryEngine;
  // The request goes out in the engine's name, and its outcome is returned to the caller as it is.
  return request(deliveryEngine, "DPXDELIVERY.INVOKE_EVENTS", {
    events,
    data: page.getDataModel().getData()!,
    metadata: page.getRawPageMetaData(),
    deliveryEngine,
    bypassSave,
    additionalInfo: { processId, nextStepId },
  });
}
