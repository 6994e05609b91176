/** Reads and keeps the list of what can be created: package "com.tarvonel.client.dpxcreatedelivery.engine". */
export * from "./engine/create-models.ts";
export * from "./engine/delivery-engine.ts";
