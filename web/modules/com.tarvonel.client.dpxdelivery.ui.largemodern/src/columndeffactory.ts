/** The columns of line sections. */
export * from "./columndeffactory/column-def-factory.ts";
export * from "./columndeffactory/editable-widget-cell.ts";
