/** Tells screens when syncs ran and how they ended: package "com.tarvonel.client.offline.sal.model.sync.operations". */
export * from "./syncoperations/get-sync-status.ts";
