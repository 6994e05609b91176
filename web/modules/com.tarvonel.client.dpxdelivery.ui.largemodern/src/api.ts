/** What the screens of transactions share. */
export type * from "./api/hosts.ts";
export * from "./api/transaction-view.ts";
