import { KLOR } from "#lib/utils";

/**
 * Unfinished saves, each with the work that it saves. A page that is being closed has no time for them, so it leaves the work
 * to the next page, as JSON.
 */
export class RunningSaves<Work extends object> {
  readonly #running = new Map<Work, Promise<unknown>>();

  /** The next page finds the work under this key. */
  constructor(private readonly key: string) {}

  /** Replaces an earlier save of the same work, since the new one runs after it. */
  add(work: Work, save: Promise<unknown>): void {
    this.#running.set(work, save);
    const forget = () => this.#running.get(work) === save && this.#running.delete(work);
    save.then(forget, forget);
  }

  has(work: Work): boolean {
    return this.#running.has(work);
  }

  /** The saves of all work that `isMeant` accepts. */
  of(isMeant: (work: Work) => boolean): Promise<unknown>[] {
    return [...this.#running].flatMap(([work, save]) => (isMeant(work) ? save : []));
  }

  /** Resolves when all current saves have ended, even if some fail. */
  async end(): Promise<void> {
    await Promise.allSettled(this.#running.values());
  }

  leaveToNextPage(): void {
    if (this.#running.size === 0) return;
    const place = placeOf(this.key);
    localStorage.setItem(place, JSON.stringify([...this.#running.keys()]));
    // if the browser brings this page back, it finishes the saves itself
    globalThis.addEventListener("pageshow", () => localStorage.removeItem(place), { once: true });
  }

  takeFromLastPage<Left>(): Left[] {
    const place = placeOf(this.key);
    const left = localStorage.getItem(place) ?? "[]";
    localStorage.removeItem(place); // removed first, so that unreadable text can't stop every start
    return JSON.parse(left) as Left[];
  }
}

/** The same browser may run an explorer inside the application and a stand-alone one, which have different records. */
function placeOf(key: string): string {
  return KLOR.getClient().getApplicationParameter("app-type") === "embedded" ? `${key}.embedded` : key;
}
