/** Editing records on tablets and laptops. */
import "./editview/edit-details-view.ts";
import "./editview/text-view.ts";

export * from "./editview/edit-view.ts";
export * from "./editview/issue-indicator.ts";
export * from "./editview/issue-indicator-item.ts";
