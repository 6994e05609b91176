/** Records in memory. The offline data layer derives its own from these: package "com.tarvonel.client.data.impl". */

export * from "#lib/utils/wrapped-value";
export * from "./impl/field.ts";
export * from "./impl/field-set.ts";
export * from "./impl/record.ts";
export * from "./impl/record-set.ts";
