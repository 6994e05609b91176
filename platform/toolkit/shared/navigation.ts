export * from "./navigation/cards.ts";
export * from "./navigation/tabs.ts";
