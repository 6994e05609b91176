import type {
  SearchResult,
  SearchResultSet,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxsearchdeliveryoperations";

/** What the server has answered for one object: nothing when that failed, an empty object when it has found nothing. */
export type OnlineAnswer = Partial<SearchResultSet> | undefined;

/**
 * Puts what only the server has behind what the device has found, as far as the limit leaves room. `totalCount` remains what
 * the device knows.
 */
export function mergeResults(online: OnlineAnswer[], local: SearchResultSet[], limit: number): SearchResultSet[] {
  return local.map((found) => {
    const known = new Set(found.MapStringMap.map(idOf));
    const others = online
      .filter((answer) => answer && objectOf(answer) === objectOf(found))
      .flatMap((answer) => answer!.MapStringMap ?? [])
      .filter((record) => !known.has(idOf(record)));
    const order = known.size === 0 || others.length === 0 ? found.order : undefined; // each part has its own
    return { ...found, order, MapStringMap: [...found.MapStringMap, ...others].slice(0, limit) };
  });
}

/** The searched object that an answer is about. */
export function objectOf({ stringMap = [] }: Partial<SearchResultSet>): string | undefined {
  return stringMap.find(({ key }) => key === "SEARCH_OBJECT_ID")?.value;
}

/** The device and the server write it differently. */
export function idOf({ id, Id }: SearchResult): string | undefined {
  return id ?? Id;
}
