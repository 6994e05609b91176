/** Editing records: the page, its lines, long texts, and what keeps a page from being saved. */
import "./editview/edit-details-view.ts";
import "./editview/text-view.ts";

export * from "./editview/discard-question.ts";
export * from "./editview/edit-view.ts";
export * from "./editview/issue-indicator.ts";
export * from "./editview/issue-indicator-item.ts";
export * from "./editview/saving-view.ts";
export { tellOfLostWork } from "./editview/unsaved-work.ts";
