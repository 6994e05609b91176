/** Steps that stand by themselves: those of the other syncs have rooms named after what they do. See `syncs.ts` for when each runs. */
export * from "./steps/clean-up.ts";
export * from "./steps/init-server.ts";
export * from "./steps/left-behind-machines.ts";
export * from "./steps/location-data.ts";
