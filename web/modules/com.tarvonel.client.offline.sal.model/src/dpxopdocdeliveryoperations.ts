/**
 * Gives output documents what they need from the device: package
 * "com.tarvonel.client.offline.sal.model.dpxopdocdelivery.operations".
 */
import "./dpxopdocdeliveryoperations/platform-specifics.ts";
import "./dpxopdocdeliveryoperations/read-document.ts";
import "./dpxopdocdeliveryoperations/submit-query.ts";

export * from "./dpxopdocdeliveryoperations/finish-document.ts";
export type * from "./dpxopdocdeliveryoperations/requests.ts";
