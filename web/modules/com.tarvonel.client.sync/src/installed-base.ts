/** The steps that bring the installed base, for its explorer: classes of "com.tarvonel.client.sync.api". */
export * from "./installed-base/configuration.ts";
export * from "./installed-base/installed-base.ts";
export * from "./installed-base/sync-grv-initial.ts";
export * from "./installed-base/technical-attributes.ts";
