/** The steps that belong to none of the other folders. */
export * from "./steps/clean-up.ts";
export * from "./steps/download-on-demand.ts";
export * from "./steps/init-server.ts";
export * from "./steps/location-data.ts";
