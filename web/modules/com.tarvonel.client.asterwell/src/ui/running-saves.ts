import { KLOR } from "#lib/utils";

/**
 * Saves that have begun and not ended yet, each with the work that it saves. A page that goes has no time for them: it
 * leaves the work to the next page, as JSON.
 */
export class RunningSaves<Work extends object> {
  readonly #running = new Map<Work, Promise<unknown>>();

  /** The key under which the next page finds them. */
  constructor(private readonly key: string) {}

  /** From now on only the latest save of a work counts: it comes after the one before. */
  add(work: Work, save: Promise<unknown>): void {
    this.#running.set(work, save);
    const forget = () => this.#running.get(work) === save && this.#running.delete(work);
    save.then(forget, forget);
  }

  has(work: Work): boolean {
    return this.#running.has(work);
  }

  /** The saves of some work. */
  of(isMeant: (work: Work) => boolean): Promise<unknown>[] {
    return [...this.#running].flatMap(([work, save]) => (isMeant(work) ? save : []));
  }

  /** Ends with all saves that have begun so far, also where some fail. */
  async end(): Promise<void> {
    await Promise.allSettled(this.#running.values());
  }

  leaveToNextPage(): void {
    if (this.#running.size === 0) return;
    const place = placeOf(this.key);
    localStorage.setItem(place, JSON.stringify([...this.#running.keys()]));
    // a page that comes back goes on saving by itself
    globalThis.addEventListener("pageshow", () => localStorage.removeItem(place), { once: true });
  }

  takeFromLastPage<Left>(): Left[] {
    const place = placeOf(this.key);
    const left = localStorage.getItem(place) ?? "[]";
    localStorage.removeItem(place); // what can't be read must not stop every start
    return JSON.parse(left) as Left[];
  }
}

/** The same browser may show an explorer within the application and one that is a page of its own, which have other records. */
function placeOf(key: string): string {
  return KLOR.getClient().getApplicationParameter("app-type") === "embedded" ? `${key}.embedded` : key;
}
