/** Operations for searches: package "com.tarvonel.client.offline.sal.model.dpxsearchdelivery.operations". */
import "./dpxsearchdeliveryoperations/get-search-info.ts";
import "./dpxsearchdeliveryoperations/get-search-results.ts";
import "./dpxsearchdeliveryoperations/server-questions.ts";

export type * from "./dpxsearchdeliveryoperations/requests.ts";
