export * from "#toolkit/shared/controls";
export * from "./controls/collapsible.ts";
export * from "./controls/deletion-offer.ts";
export * from "./controls/grid.ts";
export * from "./controls/tutorial-popover.ts";
