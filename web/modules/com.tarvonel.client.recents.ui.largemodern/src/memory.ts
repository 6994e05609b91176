/** Remembers how the technician has left the tables. */
import { KLOR } from "#lib/utils";
import type { CacheService } from "#toolkit/shared/data/cache-service";

export type TabName = "all" | "created";

export interface GridState {
  /** JSON: an object with the `sorters` of a store. */
  sorters?: string;
  collapsed?: boolean;
}

/** The states of the tables, by object. */
export type GridStates = Record<string, GridState>;

type States = Record<TabName, GridStates | null>;

const STATES = "recentsStateCache";
const PREFERENCES = "recentsStatePreferences";

function cache(): CacheService {
  return KLOR.getClient().getServiceInstance("com.tarvonel.client.cache") as CacheService;
}

function recall<Value extends object>(key: string): Partial<Value> {
  const text = cache().getItem(key);
  return (text && KLOR.toObject<Partial<Value> | null>(text)) || {};
}

export function recallStates(tab: TabName): GridStates {
  return recall<States>(STATES)[tab] ?? {};
}

export function rememberStates(states: States): void {
  cache().setItem(STATES, JSON.stringify(states));
}

/** Returns true the first time only: the technician has yet to be told that the tables fold. */
export function takeTutorial(): boolean {
  const { tutorialShownToUser } = recall<{ tutorialShownToUser: boolean }>(PREFERENCES);
  cache().setItem(PREFERENCES, JSON.stringify({ tutorialShownToUser: true }));
  return tutorialShownToUser !== true;
}
