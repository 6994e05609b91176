/** What the screens of transactions share. */

export * from "./api/detail-section.ts";
export type * from "./api/hosts.ts";
export * from "./api/menu-buttons.ts";
export * from "./api/transaction-view.ts";
