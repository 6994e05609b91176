/** Finds the records that fields refer to, on tablets and phones. */
export * from "./lookup/chosen-record.ts";
export * from "./lookup/record-lookup.ts";
export * from "./lookup/result-fields.ts";
