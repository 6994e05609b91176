/** Reads and keeps the technician's tasks: package "com.tarvonel.client.tasks.engine". */
export * from "./engine/delivery-engine.ts";
export * from "./engine/tasks-meta-model.ts";
