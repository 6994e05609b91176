export * from "#toolkit/touch/popups";
export * from "./popups/gearlens-window.ts";
