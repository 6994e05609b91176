/** What code snippets and web services get to see of a transaction. */
export * from "./targetrecord/save-request.ts";
export * from "./targetrecord/target-record.ts";
