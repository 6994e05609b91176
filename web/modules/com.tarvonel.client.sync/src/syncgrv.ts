/** The steps that bring the installed base, for its explorer: classes of "com.tarvonel.client.sync.api". */
export * from "./syncgrv/configuration.ts";
export * from "./syncgrv/installed-base.ts";
export * from "./syncgrv/sync-grv-initial.ts";
export * from "./syncgrv/technical-attributes.ts";
