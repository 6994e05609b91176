/** What searches are made of, and the service that opens records. */
import "./dpxsearchutils/platform-specifics.ts";
import "./dpxsearchutils/search-utils.ts";

export type * from "./dpxsearchutils/definition-format.ts";
