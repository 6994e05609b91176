/** The client with its modules and registries: package "com.tarvonel.client.lib.core". */
export * from "#lib/core/client";
export * from "#lib/core/mini-splash";
export * from "#lib/core/module";
export * from "#lib/core/module-loader";
export * from "#lib/core/progress";
export * from "#lib/core/registries";
