/** The one screen of the tablet console, and what it keeps of open popups. */
export * from "./api/root-container.ts";
export * from "./api/transient-state-service.ts";
