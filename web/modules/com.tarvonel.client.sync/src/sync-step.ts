/** The base of the steps: class "com.tarvonel.client.sync.api.SyncEvent". */
export * from "./sync-step/sync-step.ts";
