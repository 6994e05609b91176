/** Configured logic: stored snippets that run as code, comparisons and formulas that are read. */
export * from "./jsee/advanced-expression.ts";
export * from "./jsee/comparison-writer.ts";
export * from "./jsee/comparisons.ts";
export * from "./jsee/expression-parser.ts";
export * from "./jsee/snippets.ts";
