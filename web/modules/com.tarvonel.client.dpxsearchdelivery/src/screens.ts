/** The common parts of the search screens on tablets and phones. */
export * from "./screens/finder.ts";
export * from "./screens/merge-results.ts";
export * from "./screens/open-record.ts";
export * from "./screens/search-everywhere.ts";
export * from "./screens/search-view.ts";
export * from "./screens/searches-view.ts";

export * from "./screens/values.ts";
