/** The sync manager, which runs every sync: service "com.tarvonel.client.syncmanager". */
export * from "./sync-manager/events.ts";
export * from "./sync-manager/sync-service.ts";
