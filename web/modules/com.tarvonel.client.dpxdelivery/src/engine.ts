/** The engine of transactions: pages of configured processes, their fields and their data. */
export * from "./engine/binding.ts";
export * from "./engine/checklist-page-meta-model.ts";
export * from "./engine/checklist-page-model.ts";
export type * from "./engine/checklist-rows.ts";
export * from "./engine/delivery-engine.ts";
export * from "./engine/extensions.ts";
export * from "./engine/field-mapping.ts";
export * from "./engine/page-details.ts";
export * from "./engine/page-header.ts";
export * from "./engine/page-meta-model.ts";
export * from "./engine/page-model.ts";
export * from "./engine/questions.ts";
export * from "./engine/settings.ts";
