/** The way from a record to the explorer. */
import "./gearlens/gearlens.ts";

export * from "./gearlens/tree-block.ts";
