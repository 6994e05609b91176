/** The offline module itself: its activator, its services, and the data of open transactions. */
export * from "./impl/activator.ts";
export * from "./impl/delivery-data.ts";
export * from "./impl/offline-services.ts";
export type * from "./impl/page-data.ts";
export * from "./impl/platform-specifics.ts";
