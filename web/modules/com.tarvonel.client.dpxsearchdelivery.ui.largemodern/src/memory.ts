import { KLOR } from "#lib/utils";
import type { Criteria } from "#modules/com.tarvonel.client.dpxsearchdelivery/src/screens";
import { recall, remember } from "#toolkit/shared/data/cache-service";
import type { Sorter, Store } from "#toolkit/toolkit";

/** A search as the technician left it. */
export interface LeftSearch extends Criteria {
  /** For each searched object, whether its results were folded. */
  interests: boolean[];
}

const PREFIX = "dpxsearch";

export function recallSearch(searchId: string): Partial<LeftSearch> {
  return recall<LeftSearch>(PREFIX + searchId);
}

export function rememberSearch(searchId: string, search: LeftSearch): void {
  remember(PREFIX + searchId, search);
}

export function recallOrder(storeId: string): Sorter[] {
  return recall<{ sorters: Sorter[] }>(PREFIX + storeId).sorters ?? [];
}

export function rememberOrder(store: Store): void {
  if (store.isSorted()) remember(PREFIX + store.getStoreId(), { sorters: store.getSorters() });
}

/** Makes all results unfold as they do at first. The search terms stay. */
export function forgetFolding(): void {
  const { __cacheItems: kept } = KLOR.getClient().getServiceInstance("com.tarvonel.client.cache")!;
  for (const [key, text] of Object.entries(kept)) {
    if (key.startsWith(PREFIX)) remember(key, { ...KLOR.toObject<object>(text), interests: [] });
  }
}
