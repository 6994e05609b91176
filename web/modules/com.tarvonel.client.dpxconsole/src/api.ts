/** The base classes of everything that plugs into the console: package "com.tarvonel.client.dpxconsole.api". */
export * from "./api/abstract-console-app.ts";
export * from "./api/abstract-delivery-engine.ts";
export * from "./api/abstract-sync.ts";
export * from "./api/composition-meta-model.ts";
export * from "./api/engine-event-bus.ts";
export * from "./api/feature-engine.ts";
export * from "./api/follow-window.ts";
export * from "./api/search-texts-engine.ts";
