/** Finds the steps that a record offers: package "com.tarvonel.client.offline.sal.model.dpwdelivery.operations". */
export * from "./dpwdeliveryoperations/get-wizard-info.ts";
