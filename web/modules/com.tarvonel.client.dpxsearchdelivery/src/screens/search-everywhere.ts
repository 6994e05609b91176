import { withFallback } from "#lib/utils";
import { request } from "#modules/com.tarvonel.client.mvc/src/api";
import type {
  MatchOperator,
  ResultOrder,
  SearchQuestion,
  SearchResultSet,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxsearchdeliveryoperations";
import { findStore } from "#toolkit/data/store";
import type { DeliveryEngineImpl, DPXSearchDetailMetaModel, DPXSearchProcessMetaModel } from "../engine.ts";
import type { OnlineAnswer } from "./merge-results.ts";

/** The search term, and how many records of each object the technician wants to see. */
export interface Criteria {
  operator: MatchOperator;
  keyWord: string;
  recordLimit: number;
}

/** Searches the device for each object of the search. */
export function searchDevice(
  engine: Pick<DeliveryEngineImpl, "getEventBus">,
  search: DPXSearchProcessMetaModel,
  criteria: Criteria,
): Promise<SearchResultSet[]> {
  const answers = search.searchDetails.map((object) => {
    const nothing = (): SearchResultSet => ({
      MapStringMap: [],
      stringMap: [{ key: "SEARCH_OBJECT_ID", value: object.detailObjectId }],
      totalCount: 0,
    });
    const question = { ...questionFor(search, object, criteria), order: orderOf(object) };
    return withFallback(request(engine, "DPXSEARCHDELIVERY.GET_SEARCH_RESULTS", question), nothing);
  });
  return Promise.all(answers);
}

export function searchServer(
  engine: Pick<DeliveryEngineImpl, "getEventBus">,
  search: DPXSearchProcessMetaModel,
  criteria: Criteria,
): Promise<OnlineAnswer[]> {
  const answers = search.searchDetails.map((object) => {
    const question = questionFor(search, object, criteria);
    return withFallback(request(engine, "DPXSEARCHDELIVERY.GET_ONLINE_RESULTS", question), () => undefined);
  });
  return Promise.all(answers);
}

/** The id of the store with an object's results. Their order is remembered under this id. */
export function storeIdOf({ detailObjectId }: { detailObjectId: string }): string {
  return `store-search-result-${detailObjectId}`;
}

/** The order in which the technician has sorted the results. */
function orderOf(object: DPXSearchDetailMetaModel): ResultOrder | undefined {
  const [sorter] = findStore(storeIdOf(object))?.getSorters() ?? [];
  return typeof sorter === "object" ? sorter : undefined;
}

function questionFor(
  search: DPXSearchProcessMetaModel,
  searchDetail: DPXSearchDetailMetaModel,
  { keyWord, operator, recordLimit }: Criteria,
): SearchQuestion {
  return {
    ProcessId: search.processObjectId,
    ProcessName: search.processId,
    ObjectId: searchDetail.detailObjectId,
    KeyWord: keyWord,
    Operator: operator,
    RecordLimit: recordLimit,
    searchDetail,
  };
}
