/** The fields of pages and lines: their editors, and the sections built from them. */
export * from "./fields/checkbox-editor.ts";
export * from "./fields/editor-table.ts";
export * from "./fields/editors.ts";
export * from "./fields/field-taps.ts";
export * from "./fields/lookup-editor.ts";
export * from "./fields/picklist-editors.ts";
export * from "./fields/section-builder.ts";
export * from "./fields/section-details.ts";
export * from "./fields/tap-guards.ts";
