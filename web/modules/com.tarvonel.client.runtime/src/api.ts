/** What other modules build on: package "com.tarvonel.client.runtime.api". */
export * from "./api/named-instance.ts";
