export * from "./data/cache-service.ts";
export * from "./data/lists.ts";
