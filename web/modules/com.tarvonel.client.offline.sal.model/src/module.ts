/**
 * The offline data layer. Each package is a folder beside this file, with a file of the same name that exports its
 * public part.
 */
export * from "./dpwdeliveryoperations.ts";
export * from "./dpwdeliveryutils.ts";
export * from "./dpxconsoleoperations.ts";
export * from "./dpxcreatedeliveryoperations.ts";
export * from "./dpxcreateutils.ts";
export * from "./dpxdeliveryoperations.ts";
export * from "./dpxeventdeliveryoperations.ts";
export * from "./dpxopdocdeliveryoperations.ts";
export * from "./dpxopdocdeliveryutils.ts";
export * from "./dpxsearchdeliveryoperations.ts";
export * from "./dpxsearchutils.ts";
export * from "./impl.ts";
export * from "./nativeservice.ts";
export * from "./recentsoperations.ts";
export * from "./sfchatterfeedutils.ts";
export * from "./syncoperations.ts";
export * from "./targetrecord.ts";
export * from "./tasksoperations.ts";
export * from "./toolspagesoperations.ts";
export * from "./troubleshootdeliveryoperations.ts";
export * from "./utils.ts";
