/**
 * Finds documents and conversations about products: package
 * "com.tarvonel.client.offline.sal.model.troubleshootdelivery.operations".
 */
export * from "./troubleshootdeliveryoperations/documents.ts";
export * from "./troubleshootdeliveryoperations/feeds.ts";
export type * from "./troubleshootdeliveryoperations/requests.ts";
