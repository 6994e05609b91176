import { isUtf8 } from "node:buffer";
import { networkInterfaces } from "node:os";
import { ReadableStream } from "node:stream/web";
import type { Connection } from "#container/page/bridge-types";
import { fetchSafely } from "#container/safe-fetch";
import type { Switches } from "#container/switches";

export interface HttpRequest {
  url: string;
  method: string;
  headers?: Record<string, string>;
  body?: string;
  /** How long the other side may be silent, in milliseconds. */
  timeout: number;
  /** Ends the request when nobody needs its answer any more. */
  until?: AbortSignal;
}

/** This machine's way to the network. */
export class Network {
  readonly #orgIsLocal: boolean;

  constructor(
    orgAddress: string,
    private readonly switches: Switches,
  ) {
    this.#orgIsLocal = isLocal(orgAddress);
  }

  connection(): Connection {
    if (this.switches.noNetwork) return "none";
    return this.#orgIsLocal || hasAddress() ? "ethernet" : "none";
  }

  /** Sends a request and passes its answer to `read`. If no answer comes, it fails with a message for people. */
  async request<T>(
    { url, method, headers, body, timeout, until }: HttpRequest,
    read: (response: Response, chunks: AsyncIterable<Uint8Array>) => Promise<T>,
  ): Promise<T> {
    if (this.switches.noNetwork) throw new NoAnswer("No network connection");
    await new Promise((resolve) => setTimeout(resolve, this.switches.networkDelay));
    const patience = new Patience(timeout);
    const signal = until ? AbortSignal.any([patience.signal, until]) : patience.signal;
    try {
      const content = contentOf({ headers, body }, patience);
      const response = await fetchSafely(url, { method, ...content, signal }, (address) => this.#isSafe(address));
      return await read(response, patience.watch(response.body));
    } catch (error) {
      if (patience.signal.aborted) throw new NoAnswer("Request Timeout");
      if (error instanceof TypeError) throw new NoAnswer(`${new URL(url).host} does not answer`, { cause: error });
      throw error;
    } finally {
      patience.end();
    }
  }

  /** Whether nobody on the way to this address can read what is sent, or answer in its place. */
  #isSafe({ protocol, href }: URL): boolean {
    return protocol === "https:" || (this.#orgIsLocal && isLocal(href));
  }
}

/** Whether an org runs on this machine, as demonstrations do. */
export function isLocal(address: string): boolean {
  return /^(localhost|127\.\d+\.\d+\.\d+|\[::1\])$/.test(new URL(address).hostname);
}

/** Addresses that a machine gives itself, for example on a cable to a pump's control unit. They lead to no network. */
const LEADS_NOWHERE = /^(169\.254\.|fe80:)/i;

function hasAddress(): boolean {
  try {
    const all = Object.values(networkInterfaces()).flatMap((addresses) => addresses ?? []);
    return all.some(({ internal, address }) => !internal && !LEADS_NOWHERE.test(address));
  } catch {
    return true; // the list can't be read, for example because too many files are open: assume that there is a network
  }
}

/** Thrown for a request without an answer: the network or the other side is gone. */
export class NoAnswer extends Error {}

/**
 * Bodies of this many bytes or more are sent in pieces: on a slow line, sending them takes longer than the org may be silent.
 */
const LONG_BODY = 1_000_000;
const PIECE = 64 * 1024;

function contentOf({ headers, body = "" }: Pick<HttpRequest, "headers" | "body">, patience: Patience) {
  return { headers, body: body.length < LONG_BODY ? body || undefined : new LongBody(body, patience) };
}

/**
 * A body that is sent in pieces, so that a slow upload counts as silence only when no piece gets through. It isn't a plain
 * stream, since a stream can be sent only once: `fetch` would fail when the server redirects the request, and in some versions
 * also when it refuses the token.
 */
class LongBody extends Blob {
  constructor(
    private readonly content: string,
    private readonly patience: Patience,
  ) {
    super([content]);
  }

  override stream() {
    return ReadableStream.from(this.patience.watch(piecesOf(Buffer.from(this.content)))) as ReturnType<Blob["stream"]>;
  }
}

async function* piecesOf(content: Buffer): AsyncIterable<Uint8Array> {
  for (let start = 0; start < content.length; start += PIECE) yield content.subarray(start, start + PIECE);
}

/** Bytes a second. Anything slower counts as silence. */
const LEAST_SPEED = 100;

/** Ends a request after a silence. A long answer may take any time while it keeps coming. */
class Patience {
  readonly #controller = new AbortController();
  readonly #timer: NodeJS.Timeout;
  /** Bytes that must arrive before the timer starts again. */
  #awaited = 0;

  constructor(private readonly milliseconds: number) {
    this.#timer = setTimeout(() => this.#controller.abort(), milliseconds);
  }

  get signal(): AbortSignal {
    return this.#controller.signal;
  }

  async *watch(chunks: AsyncIterable<Uint8Array> | null): AsyncIterable<Uint8Array> {
    for await (const chunk of chunks ?? []) {
      this.#awaited -= chunk.length;
      if (this.#awaited <= 0) {
        this.#awaited = (this.milliseconds / 1000) * LEAST_SPEED;
        this.#timer.refresh();
      }
      yield chunk;
    }
  }

  end(): void {
    clearTimeout(this.#timer);
  }
}

/** The most bytes of a text: no page could hold more. */
const LONGEST_TEXT = 256 * 1024 * 1024;

/** How many milliseconds a whole text may take. */
const LONGEST_EXCHANGE = 30 * 60_000;

export async function textOf(chunks: AsyncIterable<Uint8Array>): Promise<string> {
  return new TextDecoder().decode(await bytesOf(chunks)); // leaves out the byte order mark with which some servers begin
}

/** The same text in UTF-8, for callers that only pass it on. Most answers are in UTF-8 already. */
export async function encodedTextOf(chunks: AsyncIterable<Uint8Array>): Promise<Uint8Array> {
  const bytes = await bytesOf(chunks);
  const mayBeginWithMark = bytes[0] === 0xef;
  return isUtf8(bytes) && !mayBeginWithMark ? bytes : Buffer.from(new TextDecoder().decode(bytes));
}

async function bytesOf(chunks: AsyncIterable<Uint8Array>): Promise<Uint8Array> {
  const parts: Uint8Array[] = [];
  const end = Date.now() + LONGEST_EXCHANGE;
  let length = 0;
  for await (const chunk of chunks) {
    length += chunk.length;
    if (length > LONGEST_TEXT || Date.now() > end) throw new NoAnswer("The answer has no end");
    parts.push(chunk);
  }
  return Buffer.concat(parts);
}
