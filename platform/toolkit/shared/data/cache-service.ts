import { BaseObject } from "#lib/api";
import type { Logger } from "#lib/services";
import { KLOR } from "#lib/utils";

declare module "#lib/core" {
  interface Services {
    "com.tarvonel.client.cache": CacheService;
  }
}

/** Small texts that outlive the page, such as the last state of a screen. */
export class CacheService extends BaseObject {
  /** Everything written since the page was loaded, even if the browser doesn't keep it. */
  readonly __cacheItems: Record<string, unknown> = {};
  readonly #logger: Logger = KLOR.getLoggingService().getLogger("CACHE-SERVICE");

  getItem(key: string): string | null {
    if (!KLOR.isCachingEnabled()) return null;
    try {
      return localStorage.getItem(key);
    } catch (error) {
      this.#logger.error(`Could not get <${key}> from cache. Error : ${error}`);
      return null;
    }
  }

  setItem(key: string | number, value: unknown): null {
    this.__cacheItems[String(key)] = value;
    if (!KLOR.isCachingEnabled()) return null;
    try {
      localStorage.setItem(String(key), String(value));
    } catch (error) {
      this.#logger.error(`Could not set <${key}> into cache. Error : ${error}`);
    }
    return null;
  }

  /** Forgets one entry, or everything that the application keeps in this browser. */
  clear(key?: string): void {
    if (!KLOR.isCachingEnabled()) return;
    if (key) localStorage.removeItem(key);
    else localStorage.clear();
  }

  reset(): void {
    this.clear();
  }
}

/** Reads an object that was kept as JSON. If the browser doesn't have it, all its members are missing. */
export function recall<Value extends object>(key: string): Partial<Value> {
  const text = cache().getItem(key);
  return (text && KLOR.toObject<Partial<Value> | null>(text)) || {};
}

export function remember(key: string, value: object): void {
  cache().setItem(key, JSON.stringify(value));
}

function cache(): CacheService {
  return KLOR.getClient().getServiceInstance("com.tarvonel.client.cache")!;
}
