/** What the tools' screens on tablets and phones have in common. */
export * from "./screens/confirmation.ts";
export * from "./screens/conflict-times.ts";
export * from "./screens/display-date.ts";
export * from "./screens/run-times.ts";
export * from "./screens/run-view.ts";
export * from "./screens/sync-progress.ts";
export * from "./screens/sync-progress-view.ts";
