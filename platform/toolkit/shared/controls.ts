export * from "./controls/accordion-panel.ts";
export * from "./controls/buttons.ts";
export * from "./controls/carousel.ts";
export * from "./controls/drop-down-button.ts";
export * from "./controls/menu-button.ts";
export * from "./controls/panels.ts";
export * from "./controls/progress-bar.ts";
export * from "./controls/signature.ts";
