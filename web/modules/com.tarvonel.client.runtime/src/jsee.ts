/** Configured logic: stored snippets that run as code, and comparisons that are read. */
import "./jsee/comparisons.ts";
import "./jsee/snippets.ts";
