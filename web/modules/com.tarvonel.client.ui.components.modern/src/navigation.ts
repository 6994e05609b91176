export * from "./navigation/cards.ts";
export * from "./navigation/header-bar.ts";
export * from "./navigation/nav-container.ts";
export * from "./navigation/tabs.ts";
