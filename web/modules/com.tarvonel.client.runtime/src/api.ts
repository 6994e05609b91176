/** The base classes for other modules: package "com.tarvonel.client.runtime.api". */
export * from "./api/named-instance.ts";
