/*
 * Reads and writes text values through the cache service, under keys with a common prefix. The
 * cache is looked up for each access: if there is none, a warning is logged, reads give undefined
 * and writes are dropped.
 */
import { BaseObject } from "#lib/api";
import { KLOR } from "#lib/utils";

declare module "#lib/core" {
  interface Services {
    "com.tarvonel.client.preferences": Preferences;
  }
}

const PREFIX = "KLOR-CLIENT-UPREF-";

/** Small values of the user that survive a reload of the page. */
export class Preferences extends BaseObject {
  readonly #keys: Record<string, string> = {};

  /**
   * Only adds the key to the list. Reading and writing a preference work without it.
   */
  addPreferenceKey(key: string): void {
    this.#keys[PREFIX + key] = PREFIX + key;
  }

  /** The keys under which the values are stored. */
  getPreferenceKeys(): Record<string, string> {
    // A copy, so callers can't change the list itself.
    return { ...this.#keys };
  }

  getPreference(key: string): string | undefined {
    return this.#store()?.getItem(PREFIX + key) ?? undefined;
  }

  setPreference(key: string, value: string): void {
    this.#store()?.setItem(PREFIX + key, value);
  }

  #store() {
    const cache = KLOR.getClient().getServiceInstance("com.tarvonel.client.cache");
    if (!cache) {
      KLOR.getLoggingService().getLogger("CLIENT-RUNTIME").warning("No com.tarvonel.client.cache has been registered");
    }
    return cache;
  }
}

KLOR.Package("com.tarvonel.client.runtime.impl").Class("Preferences", Preferences);
