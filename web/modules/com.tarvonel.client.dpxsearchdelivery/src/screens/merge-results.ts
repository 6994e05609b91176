import type {
  SearchResult,
  SearchResultSet,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxsearchdeliveryoperations";

/** The server's answer for one object: nothing if that failed, an empty object if there are no results. */
export type OnlineAnswer = Partial<SearchResultSet> | undefined;

/**
 * Adds the records that only the server has below those of the device, up to the limit. `totalCount` still counts only those on
 * the device.
 */
export function mergeResults(online: OnlineAnswer[], local: SearchResultSet[], limit: number): SearchResultSet[] {
  return local.map((found) => {
    const known = new Set(found.MapStringMap.map(idOf));
    const others = online
      .filter((answer) => answer && objectOf(answer) === objectOf(found))
      .flatMap((answer) => answer!.MapStringMap ?? [])
      .filter((record) => !known.has(idOf(record)));
    const order = known.size === 0 || others.length === 0 ? found.order : undefined; // the two parts are sorted separately
    return { ...found, order, MapStringMap: [...found.MapStringMap, ...others].slice(0, limit) };
  });
}

/** The searched object that an answer is about. */
export function objectOf({ stringMap = [] }: Partial<SearchResultSet>): string | undefined {
  return stringMap.find(({ key }) => key === "SEARCH_OBJECT_ID")?.value;
}

/** The device and the server name this field differently. */
export function idOf({ id, Id }: SearchResult): string | undefined {
  return id ?? Id;
}
