import { KLOR } from "#lib/utils";
import type { Criteria } from "#modules/com.tarvonel.client.dpxsearchdelivery/src/screens";
import type { CacheService } from "#toolkit/shared/data/cache-service";
import type { Sorter, Store } from "#toolkit/toolkit";

/** A search as the technician left it. */
export interface LeftSearch extends Criteria {
  /** For each searched object, whether its results were folded. */
  interests: boolean[];
}

const PREFIX = "dpxsearch";

function cache(): CacheService {
  return KLOR.getClient().getServiceInstance("com.tarvonel.client.cache") as CacheService;
}

function read<Value>(key: string): Partial<Value> {
  const text = cache().getItem(PREFIX + key);
  return (text && KLOR.toObject<Partial<Value> | null>(text)) || {};
}

export function recallSearch(searchId: string): Partial<LeftSearch> {
  return read<LeftSearch>(searchId);
}

export function rememberSearch(searchId: string, search: LeftSearch): void {
  cache().setItem(PREFIX + searchId, JSON.stringify(search));
}

export function recallOrder(storeId: string): Sorter[] {
  return read<{ sorters: Sorter[] }>(storeId).sorters ?? [];
}

export function rememberOrder(store: Store): void {
  if (store.isSorted()) cache().setItem(PREFIX + store.getStoreId(), JSON.stringify({ sorters: store.getSorters() }));
}

/** Makes all results unfold as they do at first. The search terms stay. */
export function forgetFolding(): void {
  const entries = Object.entries(cache().__cacheItems).filter(([key]) => key.startsWith(PREFIX));
  for (const [key, text] of entries) {
    cache().setItem(key, JSON.stringify({ ...KLOR.toObject<object>(text), interests: [] }));
  }
}
