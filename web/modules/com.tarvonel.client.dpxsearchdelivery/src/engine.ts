/** Reads and keeps the configured searches: package "com.tarvonel.client.dpxsearchdelivery.engine". */
export * from "./engine/delivery-engine.ts";
export * from "./engine/search-models.ts";
