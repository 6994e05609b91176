/** The steps that keep the device small. */
export * from "./purge/data-purge.ts";
