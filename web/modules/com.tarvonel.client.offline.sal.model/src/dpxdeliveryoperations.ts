/** What transaction pages ask: package "com.tarvonel.client.offline.sal.model.dpxdelivery.operations". */
export type * from "./dpxdeliveryoperations/lookup.ts";
export type * from "./dpxdeliveryoperations/page-layout.ts";
export type * from "./dpxdeliveryoperations/requests.ts";
export type * from "./dpxdeliveryoperations/save-state.ts";
export type * from "./dpxdeliveryoperations/transaction-describe.ts";
