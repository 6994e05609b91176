/*
 * Sorts what one page sends over its socket by how far that page has come. A first message with
 * the right secret makes it wait while the open pages of the same application are asked whether
 * they are busy; then it is refused, or opens and takes their place. Messages that arrive
 * meanwhile are held and read again after opening. A page joins the set in `around` only when it
 * opens, so a waiting one is neither asked nor replaced.
 */
import type { Gate } from "#container/gate";
import type { Log } from "#container/log";
import { isAnyBusy, Page, type Socket } from "#container/page";
import { type FromPage, unframe } from "#container/page/wire";
import type { Host, PageHandler } from "#container/server";
import type { Preferences } from "#container/workspace";

interface Surroundings {
  gate: Gate;
  pages: Set<Page>;
  log: Log;
}

type Message = [header: FromPage, text: string];

/** How far a page has come: it shows the secret, waits until no other window of its application is busy, and then works. */
type Phase =
  | { name: "unknown" }
  | { name: "waiting"; page: Page; early: Message[] }
  | { name: "open"; page: Page; handler: PageHandler; preferences: Preferences };

/** The connection between one page and the container. */
export class PageConnection {
  #phase: Phase = { name: "unknown" };

  constructor(
    private readonly socket: Socket,
    private readonly host: Host,
    private readonly around: Surroundings,
  ) {}

  take(data: string): void {
    try {
      this.#read(...unframe<FromPage>(data));
    } catch (error) {
      this.#fail(error as Error);
    }
  }

  #read(header: FromPage, text: string): void {
    const phase = this.#phase;
    if (phase.name === "unknown") this.#greet(header);
    else if (header.kind === "told") phase.page.takeAnswer(header.id, text);
    else if (phase.name === "waiting") phase.early.push([header, text]);
    else if (header.kind === "preferences") phase.preferences.store.write(JSON.parse(text));
    else phase.handler.take(header, text);
  }

  #greet(header: FromPage): void {
    if (header.kind !== "hello" || !this.around.gate.isSecret(header.secret)) return void this.socket.close();
    const page = new Page(this.socket, header);
    this.#phase = { name: "waiting", page, early: [] };
    if (header.insists || this.#othersLike(page).length === 0) this.#open(page);
    else this.#openUnlessBusy(page).catch((error) => this.#fail(error));
  }

  async #openUnlessBusy(page: Page): Promise<void> {
    // Silence for 3 seconds counts as not busy, so a sleeping window can't hold this one up for
    // longer.
    const isBusy = await isAnyBusy(this.#othersLike(page));
    // `end` may have run while the others were asked; opening now would list a page that has
    // already gone.
    if (page.life.aborted) return;
    if (!isBusy) return this.#open(page);
    page.send({ kind: "refused" });
    page.close();
  }

  #open(page: Page): void {
    const early = this.#phase.name === "waiting" ? this.#phase.early : [];
    const handler = this.host.welcome(page);
    // Looked up again, as another window may have opened during the wait, and before this page
    // joins the set, or it would close itself.
    closeReplaced(this.#othersLike(page), this.around.pages);
    this.#phase = { name: "open", page, handler, preferences: this.host.preferences() };
    this.around.pages.add(page);
    // Only once the phase is "open": in "waiting", #read would append each message to the very
    // list that this loop walks, without end.
    for (const message of early) this.#read(...message);
  }

  #othersLike(page: Page): Page[] {
    const application = this.host.applicationOf(page);
    return [...this.around.pages].filter((other) => this.host.applicationOf(other) === application);
  }

  /** Logs the error and keeps the connection, whatever the page has sent. */
  #fail({ message }: Error): void {
    this.around.log.write(message);
    if (this.#phase.name !== "open") this.socket.close();
  }

  /**
   * For a waiting page the deletion changes nothing; aborting its life is what stops
   * #openUnlessBusy.
   */
  end(): void {
    if (this.#phase.name === "unknown") return;
    this.around.pages.delete(this.#phase.page);
    this.#phase.page.leave();
    if (this.#phase.name === "open") this.#phase.handler.leave();
  }
}

/** Stops pages whose place another window has taken: two windows of one application would overwrite each other's work. */
export function closeReplaced(replaced: Page[], pages: Set<Page>): void {
  for (const page of replaced) {
    page.send({ kind: "replaced" });
    page.close();
    pages.delete(page);
  }
}
