/** The sync manager: service "com.tarvonel.client.syncmanager". */
export * from "./syncservice/sync-service.ts";
