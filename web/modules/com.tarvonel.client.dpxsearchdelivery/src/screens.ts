/** What the search screens of tablets and phones have in common. */
export * from "./screens/finder.ts";
export * from "./screens/merge-results.ts";
export * from "./screens/open-record.ts";
export * from "./screens/search-everywhere.ts";
export * from "./screens/search-view.ts";
export * from "./screens/searches-view.ts";

export * from "./screens/values.ts";
