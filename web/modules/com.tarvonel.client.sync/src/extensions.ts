/** Work on tables that follow from others, when a sync has brought something new or taken something away. */
export * from "./extensions/checklist-processes.ts";
export * from "./extensions/install-base.ts";
export * from "./extensions/object-fields.ts";
export * from "./extensions/purged-attributes.ts";
