/** What transaction pages ask: package "com.tarvonel.client.offline.sal.model.dpxdelivery.operations". */
import "./dpxdeliveryoperations/get-user-info.ts";

export * from "./dpxdeliveryoperations/add-records.ts";
export * from "./dpxdeliveryoperations/attach-file.ts";
export * from "./dpxdeliveryoperations/close-process.ts";
export * from "./dpxdeliveryoperations/delete-attachments.ts";
export * from "./dpxdeliveryoperations/delete-records.ts";
export * from "./dpxdeliveryoperations/describe-object.ts";
export * from "./dpxdeliveryoperations/device-actions.ts";
export * from "./dpxdeliveryoperations/download-record.ts";
export * from "./dpxdeliveryoperations/edit-attachment.ts";
export * from "./dpxdeliveryoperations/get-bubble-data.ts";
export * from "./dpxdeliveryoperations/get-detail-mapped-info.ts";
export * from "./dpxdeliveryoperations/get-lookup-config.ts";
export * from "./dpxdeliveryoperations/get-page-data.ts";
export * from "./dpxdeliveryoperations/get-page-layout.ts";
export * from "./dpxdeliveryoperations/get-record-types.ts";
export * from "./dpxdeliveryoperations/get-template-data.ts";
export * from "./dpxdeliveryoperations/get-url-and-parameters.ts";
export * from "./dpxdeliveryoperations/list-attachments.ts";
export type * from "./dpxdeliveryoperations/lookup.ts";
export * from "./dpxdeliveryoperations/order-history.ts";
export type * from "./dpxdeliveryoperations/page-layout.ts";
export * from "./dpxdeliveryoperations/record-state.ts";
export type * from "./dpxdeliveryoperations/requests.ts";
export * from "./dpxdeliveryoperations/retrieve-settings.ts";
export type * from "./dpxdeliveryoperations/save-state.ts";
export type * from "./dpxdeliveryoperations/transaction-describe.ts";
