/** The way from a record to the explorer. */
import "./gearlens/gearlens.ts";
