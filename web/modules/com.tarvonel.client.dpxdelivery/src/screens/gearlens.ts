/** Opens the explorer from a record. */
import "./gearlens/gearlens.ts";

export * from "./gearlens/tree-block.ts";
