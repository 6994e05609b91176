/** The common parts of the document screens on tablets and phones. */

export * from "./screens/document-bar.ts";
export * from "./screens/document-view.ts";
export * from "./screens/operations.ts";
export * from "./screens/signature-dialog.ts";
