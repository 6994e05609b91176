/** The parts of a transaction that code snippets and web services see. */
export * from "./targetrecord/save-request.ts";
export * from "./targetrecord/target-record.ts";
