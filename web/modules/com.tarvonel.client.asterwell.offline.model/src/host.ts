/** The application in whose window the explorer runs. The explorer uses its database, its change log and its device. */
import type { Klor } from "#lib/utils";

interface Host {
  /** Undefined on a page without the framework. */
  KLOR?: Klor;
  external: External;
}

/** Undefined for a stand-alone explorer. */
export function host(): (Host & { KLOR: Klor }) | undefined {
  const around = globalThis.parent as unknown as Host | undefined;
  if (!around || around === (globalThis as unknown)) return undefined;
  try {
    return around.KLOR ? (around as Host & { KLOR: Klor }) : undefined;
  } catch {
    return undefined; // another site's page can't be read
  }
}
