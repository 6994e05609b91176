/** The offline data layer. Each package is a folder beside this file with a face of the same name, exported here. */
export * from "./dpwdeliveryoperations.ts";
export * from "./dpwdeliveryutils.ts";
export * from "./dpxconsoleoperations.ts";
export * from "./dpxdeliveryoperations.ts";
export * from "./dpxeventdeliveryoperations.ts";
export * from "./impl.ts";
export * from "./nativeservice.ts";
export * from "./syncoperations.ts";
export * from "./targetrecord.ts";
export * from "./toolspagesoperations.ts";
export * from "./utils.ts";
