/** The wizards of a record: the engine that finds them, and what a menu shows of them. */
export * from "./engine/delivery-engine.ts";
export * from "./engine/wizard-models.ts";
