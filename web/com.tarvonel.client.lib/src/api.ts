/** The classes that every other class of the system derives from: package "com.tarvonel.client.lib.api". */
export * from "#lib/api/application";
export * from "#lib/api/event";
export * from "#lib/api/extension";
export * from "#lib/api/failures";
export * from "#lib/api/module-activator";
export * from "#lib/api/object";
export * from "#lib/api/request-roles";
