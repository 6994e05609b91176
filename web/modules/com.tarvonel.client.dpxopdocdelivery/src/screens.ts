/** What the document screens of tablets and phones have in common. */

export * from "./screens/document-bar.ts";
export * from "./screens/document-view.ts";
export * from "./screens/operations.ts";
export * from "./screens/signature-dialog.ts";
