/** Extensions that update dependent tables when a sync has brought or removed records. */
export * from "./extensions/checklist-processes.ts";
export * from "./extensions/install-base.ts";
export * from "./extensions/object-fields.ts";
export * from "./extensions/purged-attributes.ts";
