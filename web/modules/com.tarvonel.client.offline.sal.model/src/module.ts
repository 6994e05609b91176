/** The offline data layer. Each of its packages is a folder beside this file, with a face of the same name, and is exported here. */
export * from "./impl.ts";
export * from "./nativeservice.ts";
export * from "./targetrecord.ts";
export * from "./utils.ts";
