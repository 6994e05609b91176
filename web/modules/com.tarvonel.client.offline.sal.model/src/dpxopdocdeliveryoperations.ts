/** What output documents need of the device: package "com.tarvonel.client.offline.sal.model.dpxopdocdelivery.operations". */
export type * from "./dpxopdocdeliveryoperations/requests.ts";
