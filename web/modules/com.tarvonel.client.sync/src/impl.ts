/** The console's way to the syncs: package "com.tarvonel.client.sync.impl". */
export * from "./impl/events.ts";
export * from "./impl/sync-error-manager.ts";
export * from "./impl/sync-impl.ts";
