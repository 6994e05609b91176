import "../module.ts";

export * from "#toolkit/testing/page";
