/** The steps that bring records, and take away what others have deleted. */
export * from "./download/checklists.ts";
export * from "./download/event-ids.ts";
export * from "./download/fetch-updated-records.ts";
export * from "./download/get-advanced-criteria.ts";
export * from "./download/get-criteria-changes.ts";
export * from "./download/get-download-criteria.ts";
export * from "./download/get-event-changes.ts";
export * from "./download/get-events.ts";
export * from "./download/get-new-objects.ts";
export * from "./download/populate-ignore-list.ts";
