/** The common parts of the tools' screens on tablets and phones. */
export * from "./screens/confirmation.ts";
export * from "./screens/conflict-detail-view.ts";
export * from "./screens/conflict-list-view.ts";
export * from "./screens/conflict-resolution.ts";
export * from "./screens/conflict-times.ts";
export * from "./screens/conflicts-model.ts";
export * from "./screens/last-run.ts";
export * from "./screens/location-consent.ts";
export * from "./screens/log-rows.ts";
export * from "./screens/run-view.ts";
export * from "./screens/sign-out.ts";
export * from "./screens/stakes.ts";
export * from "./screens/status-card.ts";
export * from "./screens/sync-home-view.ts";
export * from "./screens/sync-progress.ts";
export * from "./screens/sync-progress-view.ts";
export * from "./screens/unsent-changes.ts";
