/** Answers questions of screens about syncs: package "com.tarvonel.client.offline.sal.model.sync.operations". */
export * from "./syncoperations/get-sync-status.ts";
