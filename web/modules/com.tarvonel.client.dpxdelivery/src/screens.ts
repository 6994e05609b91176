/** What the pages of tablets and phones have in common. */
export * from "./screens/open-record.ts";
export * from "./screens/transaction-view.ts";
