export * from "./utils/connect-requests.ts";
export * from "./utils/connection-util.ts";
export * from "./utils/connection-watch.ts";
export * from "./utils/event-collection.ts";
export * from "./utils/state-service.ts";
export * from "./utils/translation-service.ts";
