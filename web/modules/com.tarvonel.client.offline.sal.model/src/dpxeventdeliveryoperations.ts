/** What the calendar asks: package "com.tarvonel.client.offline.sal.model.dpxeventdelivery.operations". */
export type * from "./dpxeventdeliveryoperations/requests.ts";
