/** The application in whose window the explorer stands. It shares its database, its change log and its device. */
import type { Klor } from "#lib/utils";

interface Host {
  /** Nothing on a page without the framework. */
  KLOR?: Klor;
  external: External;
}

/** Nothing for an explorer that is a page of its own. */
export function host(): (Host & { KLOR: Klor }) | undefined {
  const around = globalThis.parent as unknown as Host | undefined;
  if (!around || around === (globalThis as unknown)) return undefined;
  try {
    return around.KLOR ? (around as Host & { KLOR: Klor }) : undefined;
  } catch {
    return undefined; // another site's page shows nothing of itself
  }
}
