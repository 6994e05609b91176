/** Earlier work orders beside the one that is shown. */
export * from "./history/history-section.ts";
