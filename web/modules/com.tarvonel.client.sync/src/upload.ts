/** The steps that carry the technician's work to the server. Its answer also brings what others have done. */
export * from "./download.ts";
export * from "./upload/insert-external-local-records.ts";
export * from "./upload/interrupted-renaming.ts";
export * from "./upload/one-call-sync.ts";
export * from "./upload/put-delete.ts";
export * from "./upload/put-insert.ts";
export * from "./upload/put-update.ts";
export * from "./upload/successive-updates.ts";
export * from "./upload/untold-changes.ts";
export * from "./upload/upload-step.ts";
export * from "./upload/web-service-steps.ts";
