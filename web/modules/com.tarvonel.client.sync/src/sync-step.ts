/** The base of the steps, class "com.tarvonel.client.sync.api.SyncEvent", and what runs a group of them. */
export * from "./sync-step/sync-event-collection.ts";
export * from "./sync-step/sync-step.ts";
