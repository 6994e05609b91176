/** The common parts of the consoles on tablets and phones, and the base classes of all screens. */
export * from "./screens/concrete-console-app.ts";
export * from "./screens/console-root.ts";
export * from "./screens/discard-question.ts";
export * from "./screens/follow-connection.ts";
export * from "./screens/refresh-notice.ts";
export * from "./screens/shell-application.ts";
export * from "./screens/sync-dialogs.ts";
export * from "./screens/sync-feedback.ts";
export * from "./screens/sync-manager.ts";
export * from "./screens/transient-state-service.ts";
export * from "./screens/view.ts";
