/** The steps that bring the org's configuration and records: classes of "com.tarvonel.client.sync.api". */
export * from "./steps/checklists.ts";
export * from "./steps/clean-up.ts";
export * from "./steps/config-reminder.ts";
export * from "./steps/configuration.ts";
export * from "./steps/event-ids.ts";
export * from "./steps/fetch-updated-records.ts";
export * from "./steps/get-advanced-criteria.ts";
export * from "./steps/get-download-criteria.ts";
export * from "./steps/get-events.ts";
export * from "./steps/get-new-objects.ts";
export * from "./steps/init-server.ts";
export * from "./steps/insert-external-local-records.ts";
export * from "./steps/left-behind-machines.ts";
export * from "./steps/local-data.ts";
export * from "./steps/local-metadata.ts";
export * from "./steps/location-data.ts";
export * from "./steps/populate-ignore-list.ts";
