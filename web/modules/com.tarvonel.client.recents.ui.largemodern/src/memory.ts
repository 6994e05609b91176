/** Remembers how the technician has left the tables. */
import { recall, remember } from "#toolkit/shared/data/cache-service";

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

export function recallStates(tab: TabName): GridStates {
  return recall<States>(STATES)[tab] ?? {};
}

export function rememberStates(states: States): void {
  remember(STATES, states);
}

/** Returns true the first time only: the technician has yet to be told that the tables fold. */
export function takeTutorial(): boolean {
  const { tutorialShownToUser } = recall<{ tutorialShownToUser: boolean }>(PREFERENCES);
  remember(PREFERENCES, { tutorialShownToUser: true });
  return tutorialShownToUser !== true;
}
