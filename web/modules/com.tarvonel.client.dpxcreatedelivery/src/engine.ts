/** What can be created, for screens: package "com.tarvonel.client.dpxcreatedelivery.engine". */
export * from "./engine/create-models.ts";
export * from "./engine/delivery-engine.ts";
