/** Finds the records that fields refer to. */
export * from "./lookupview/filter.ts";
export * from "./lookupview/lookup-view.ts";
export * from "./lookupview/multi-lookup-view.ts";
export * from "./lookupview/search-bar.ts";
