/** Configured logic: stored snippets that run as code, and comparisons that are read. */
export * from "./jsee/advanced-expression.ts";
export * from "./jsee/comparisons.ts";
export * from "./jsee/snippets.ts";
