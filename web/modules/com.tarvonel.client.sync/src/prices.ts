/** The steps that download the records from which prices are worked out. */
export * from "./prices/get-price-data.ts";
export * from "./prices/get-price-data-incremental.ts";
export * from "./prices/get-price-metadata.ts";
