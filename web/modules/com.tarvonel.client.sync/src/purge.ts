/** The steps that keep the device small. */

export * from "./purge/ask-what-stays.ts";
export * from "./purge/data-purge.ts";
