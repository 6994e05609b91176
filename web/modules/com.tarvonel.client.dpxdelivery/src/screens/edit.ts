/** Editing records: the page, its lines, long texts, and the issues that keep a page from being saved. */

export { watchClosedPages } from "./edit/closed-pages.ts";
export * from "./edit/edit-page.ts";
export * from "./edit/issue-indicator.ts";
export * from "./edit/line-page.ts";
export * from "./edit/long-text-page.ts";
export * from "./edit/remove-line.ts";
export * from "./edit/saving-view.ts";
export * from "./edit/section-lines.ts";
