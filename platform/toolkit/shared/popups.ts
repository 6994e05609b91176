export * from "./popups/dialog.ts";
export * from "./popups/gearlens-window.ts";
export * from "./popups/menus.ts";
export * from "./popups/messages.ts";
