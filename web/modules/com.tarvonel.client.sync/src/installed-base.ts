/** The steps that bring the installed base, for its explorer, and keep it together: classes of "com.tarvonel.client.sync.api". */
export * from "./installed-base/configuration.ts";
export * from "./installed-base/installed-base.ts";
export * from "./installed-base/left-behind-machines.ts";
export * from "./installed-base/sync-grv-initial.ts";
export * from "./installed-base/technical-attributes.ts";
