/** The steps that bring the office's configuration, and give the device its tables. */
export * from "./configuration/config-reminder.ts";
export * from "./configuration/download-configuration.ts";
export * from "./configuration/local-data.ts";
export * from "./configuration/local-metadata.ts";
