/** Operations for the calendar: package "com.tarvonel.client.offline.sal.model.dpxeventdelivery.operations". */
import "./dpxeventdeliveryoperations/execute-query.ts";
import "./dpxeventdeliveryoperations/platform-specifics.ts";

export * from "./dpxeventdeliveryoperations/delete-event-data.ts";
export * from "./dpxeventdeliveryoperations/event-processes.ts";
export * from "./dpxeventdeliveryoperations/get-event-data.ts";
export * from "./dpxeventdeliveryoperations/get-settings.ts";
export type * from "./dpxeventdeliveryoperations/requests.ts";
export * from "./dpxeventdeliveryoperations/save-new-event.ts";
export * from "./dpxeventdeliveryoperations/update-event-date.ts";
