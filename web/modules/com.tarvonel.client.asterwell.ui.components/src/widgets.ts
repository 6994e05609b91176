/** The widgets that the explorer's screens need besides the toolkit's. Every `text`, `title` and message here is plain text. */
export * from "./carousel.ts";
export * from "./check-grid.ts";
export * from "./device.ts";
export * from "./dialog.ts";
export * from "./fields.ts";
export * from "./fill-by-text.ts";
export * from "./found-records.ts";
export * from "./look-up.ts";
export * from "./menu-button.ts";
export * from "./progress-bar.ts";
export * from "./questions.ts";
export * from "./search-bar.ts";
