/** What plugs into the console derives from these classes: package "com.tarvonel.client.dpxconsole.api". */
export * from "./api/abstract-sync.ts";
