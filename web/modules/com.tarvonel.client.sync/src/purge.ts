/** The steps that keep the device small. */
export * from "./purge/data-purge.ts";
export * from "./purge/kept-records.ts";
