/** The base of the steps: class "com.tarvonel.client.sync.api.SyncEvent". */
export * from "./syncevent/sync-event.ts";
