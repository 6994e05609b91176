import type { Page } from "#container/page";

const MAIN_PAGE = "/offline-index.html";
const EXPLORER_PAGE = "/asterwell-index.html";

/** The applications that run side by side on a laptop: the name by which each is addressed, and its page. */
const PAGES: Record<string, string> = { Ferrodesk: MAIN_PAGE, Asterwell: EXPLORER_PAGE };

/** Carries messages from one application to the other, and keeps those that arrive before the other listens. */
export class Applications {
  readonly #listeners = new Map<string, { page: Page; handler: string }>();
  readonly #waiting = new Map<string, string[]>();
  readonly #starting = new Set<string>();

  static readonly names = Object.keys(PAGES);
  static readonly mainPage = MAIN_PAGE;

  /** The application that a page belongs to. */
  static of(path: string): string {
    // the explorer also works when somebody opens the page that is made for a window inside the application
    return [EXPLORER_PAGE, "/asterwell-embedded-index.html"].includes(path) ? "Asterwell" : "Ferrodesk";
  }

  /** Passes messages for the page's application to the page's global function `handler`. */
  listen(application: string, page: Page, handler: string): void {
    this.#starting.delete(application);
    this.#listeners.set(application, { page, handler });
    for (const message of this.#waiting.get(application) ?? []) this.#deliver(application, message);
    this.#waiting.delete(application);
  }

  isOpen(application: string): boolean {
    return this.#listeners.has(application);
  }

  /** Starts the application if it isn't running yet. Fails if the browser blocks its window. */
  async send(from: Page, application: string, message: string): Promise<void> {
    const page = PAGES[application];
    if (!page) throw new Error(`${application} is no application of this device`);
    if (this.#listeners.has(application)) return this.#deliver(application, message);

    this.#waiting.set(application, [...(this.#waiting.get(application) ?? []), message]);
    if (this.#starting.has(application)) return;
    this.#starting.add(application);
    if (await from.ask("openWindow", { page, name: application })) return;
    this.#starting.delete(application);
    this.#waiting.delete(application);
    throw new Error(`${application} isn't open, and the browser lets no window open by itself`);
  }

  /** Forgets a page that has gone. */
  leave(page: Page): void {
    this.#starting.delete(Applications.of(page.path));
    for (const [application, listener] of this.#listeners) {
      if (listener.page === page) this.#listeners.delete(application);
    }
  }

  #deliver(application: string, message: string): void {
    const { page, handler } = this.#listeners.get(application)!;
    page.send({ kind: "message", handler }, message);
  }
}
