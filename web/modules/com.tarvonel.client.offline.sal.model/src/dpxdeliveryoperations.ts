/** What transaction pages ask: package "com.tarvonel.client.offline.sal.model.dpxdelivery.operations". */
export * from "./dpxdeliveryoperations/describe-object.ts";
export * from "./dpxdeliveryoperations/get-bubble-data.ts";
export * from "./dpxdeliveryoperations/get-lookup-config.ts";
export * from "./dpxdeliveryoperations/get-record-types.ts";
export type * from "./dpxdeliveryoperations/lookup.ts";
export type * from "./dpxdeliveryoperations/page-layout.ts";
export type * from "./dpxdeliveryoperations/requests.ts";
export type * from "./dpxdeliveryoperations/save-state.ts";
export type * from "./dpxdeliveryoperations/transaction-describe.ts";
