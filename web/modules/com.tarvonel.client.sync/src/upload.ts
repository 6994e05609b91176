/** The steps that carry the technician's work to the server, and what they bring back: package "com.tarvonel.client.sync.api". */
export * from "./upload/interrupted-renaming.ts";
export * from "./upload/one-call-sync.ts";
export * from "./upload/put-delete.ts";
export * from "./upload/put-insert.ts";
export * from "./upload/put-update.ts";
export * from "./upload/successive-updates.ts";
export * from "./upload/sync-data-event.ts";

import "./upload/get-criteria-changes.ts";
import "./upload/get-event-changes.ts";
import "./upload/untold-changes.ts";
import "./upload/web-service-steps.ts";
