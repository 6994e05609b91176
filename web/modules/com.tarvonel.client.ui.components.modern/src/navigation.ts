export * from "#toolkit/shared/navigation";
export * from "./navigation/header-bar.ts";
export * from "./navigation/nav-container.ts";
