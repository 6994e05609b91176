/** The sections with earlier work orders on a work order's page. */
export * from "./history/history-section.ts";
