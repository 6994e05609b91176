/** Reads and keeps the calendar's data: package "com.tarvonel.client.dpxeventdelivery.engine". */
export * from "./engine/delivery-engine.ts";
export * from "./engine/event-model.ts";
export * from "./engine/event-rows.ts";
export * from "./engine/updater-extension.ts";
