/** Reads how searches are configured, and opens records. */
import "./dpxsearchutils/platform-specifics.ts";
import "./dpxsearchutils/search-utils.ts";

export type * from "./dpxsearchutils/definition-format.ts";
