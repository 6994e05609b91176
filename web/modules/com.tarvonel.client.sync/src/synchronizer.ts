/** The synchronizer, through which the console starts and follows syncs: package "com.tarvonel.client.sync.impl". */
export * from "./synchronizer/sync-error-manager.ts";
export * from "./synchronizer/sync-impl.ts";
