/** Fills a template with a record, and has it signed: package "com.tarvonel.client.dpxopdocdelivery.engine". */
export * from "./engine/delivery-engine.ts";
export * from "./engine/element-processors.ts";
export * from "./engine/inline-processors.ts";
export * from "./engine/js-expression-engine.ts";
export * from "./engine/node-processor.ts";
export * from "./engine/pending-node-items.ts";
export * from "./engine/pending-signatures.ts";
export type * from "./engine/run-options.ts";
export * from "./engine/table-processor.ts";
