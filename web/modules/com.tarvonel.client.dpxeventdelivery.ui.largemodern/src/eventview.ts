export * from "./eventview/create-event-view.ts";
export * from "./eventview/sections.ts";
