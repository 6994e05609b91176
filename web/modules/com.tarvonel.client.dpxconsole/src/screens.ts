/** What the consoles of tablets and phones have in common, and what every screen derives from. */
export * from "./screens/concrete-console-app.ts";
export * from "./screens/console-root.ts";
export * from "./screens/follow-connection.ts";
export * from "./screens/shell-application.ts";
export * from "./screens/sync-dialogs.ts";
export * from "./screens/sync-feedback.ts";
export * from "./screens/sync-manager.ts";
export * from "./screens/transient-state-service.ts";
export * from "./screens/view.ts";
