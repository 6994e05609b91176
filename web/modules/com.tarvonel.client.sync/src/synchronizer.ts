/** The synchronizer, by which the console decides about syncs and follows them: package "com.tarvonel.client.sync.impl". */
export * from "./synchronizer/events.ts";
export * from "./synchronizer/sync-error-manager.ts";
export * from "./synchronizer/sync-impl.ts";
