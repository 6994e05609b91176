/** The steps that download what prices are worked out from. */
export * from "./prices/get-price-data.ts";
export * from "./prices/get-price-data-incremental.ts";
export * from "./prices/get-price-metadata.ts";
