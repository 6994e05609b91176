/**
 * Configured logic: snippets, which run as JavaScript, and comparisons and formulas, which are parsed but never run as code.
 */
export * from "./jsee/advanced-expression.ts";
export * from "./jsee/comparison-writer.ts";
export * from "./jsee/comparisons.ts";
export * from "./jsee/expression-parser.ts";
export * from "./jsee/snippets.ts";
