import type { Outcome } from "#lib/utils";
import { Cache } from "./cache.ts";

/** Typing pauses for so long before it is written down. */
const PAUSE = 300;

/** What was written and not saved so far. It is still there when the device goes off. */
export class Draft<Content extends object> {
  #waiting?: ReturnType<typeof setTimeout>;

  /** A key may change while somebody writes: new records get their ids from the server. */
  constructor(private readonly keyOf: () => string) {}

  read(): Outcome<Content | null> {
    return Cache.readObjectFromDBCache<Content>(this.keyOf());
  }

  /** Takes the content when typing pauses; without one, what was written down stays. */
  write(take: () => Content | undefined): void {
    clearTimeout(this.#waiting);
    this.#waiting = setTimeout(() => {
      const content = take();
      if (content) void Cache.writeObjectToDBCache(this.keyOf(), content);
    }, PAUSE);
  }

  forget(): void {
    clearTimeout(this.#waiting);
    void Cache.deleteFromDBCache(this.keyOf());
  }
}
