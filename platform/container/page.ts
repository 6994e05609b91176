import type { Region } from "#container/globalization";
import { type FromContainer, type FromPage, frame, type Questions } from "#container/page/wire";
import type { Words } from "#container/words";

export interface Socket {
  send(text: Uint8Array, options: { binary: false }): void;
  close(): void;
}

/** One page of the application that is open in the web view. */
export class Page implements Region {
  readonly #questions = new Map<number, (answer: string) => void>();
  readonly #life = new AbortController();
  #asked = 0;

  constructor(
    private readonly socket: Socket,
    private readonly hello: Extract<FromPage, { kind: "hello" }>,
  ) {}

  /** The path of its document. */
  get path(): string {
    return this.hello.page;
  }

  get locale(): string {
    return this.hello.locale;
  }

  get timeZone(): string {
    return this.hello.timeZone;
  }

  /** Aborted when the page goes away. */
  get life(): AbortSignal {
    return this.#life.signal;
  }

  leave(): void {
    this.#life.abort();
  }

  /** The text may also be given in UTF-8, which spares converting a long one. */
  send(header: FromContainer, text: string | Uint8Array = ""): void {
    const message = Buffer.concat([Buffer.from(frame(header)), typeof text === "string" ? Buffer.from(text) : text]);
    this.socket.send(message, { binary: false });
  }

  /** Asks the window for what only it can do. The promise never settles if the page goes away first. */
  ask<Q extends keyof Questions>(question: Q, detail: Questions[Q]["detail"]): Promise<Questions[Q]["answer"]> {
    const id = ++this.#asked;
    this.send({ kind: "ask", id, question, detail });
    return new Promise((resolve) => this.#questions.set(id, (answer) => resolve(JSON.parse(answer))));
  }

  /** Resolves when the technician has read the text, or the page has gone. */
  async tell(text: Words): Promise<void> {
    const gone = new Promise((resolve) => this.life.addEventListener("abort", resolve));
    await Promise.race([gone, this.ask("tell", text)]);
  }

  takeAnswer(id: number, answer: string): void {
    this.#questions.get(id)?.(answer);
    this.#questions.delete(id);
  }

  close(): void {
    this.socket.close();
  }
}

/** How many milliseconds a window has to answer. After that it has gone, or nobody works in it. */
const PATIENCE = 3000;

/** Whether the technician is in the middle of something on one of these pages. */
export async function isAnyBusy(pages: Page[]): Promise<boolean> {
  const silence = new Promise<true>((resolve) => setTimeout(resolve, PATIENCE, true));
  const answers = await Promise.all(pages.map((page) => Promise.race([silence, page.ask("mayInterrupt", null)])));
  return answers.includes(false);
}
