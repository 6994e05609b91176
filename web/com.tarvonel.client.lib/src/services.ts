/** Logging, resource loading and profiling: package "com.tarvonel.client.lib.services". */
export * from "#lib/services/log-targets";
export * from "#lib/services/logging";
export * from "#lib/services/profiling";
export * from "#lib/services/resource-loader";
