/** The wizards of a record: the engine that finds them, and the models that menus show. */
export * from "./engine/delivery-engine.ts";
export * from "./engine/wizard-models.ts";
