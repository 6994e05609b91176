import { createHash, randomBytes, timingSafeEqual } from "node:crypto";
import type { IncomingHttpHeaders } from "node:http";

/** In seconds: longer than any run. */
const YEAR = 31_536_000;

/**
 * Tells the pages of this run from everybody else who can reach the port: pages of other sites, programs of other users.
 *
 * Each run has a host name of its own, which only its pages know. So whoever holds the port while the container is off
 * leaves nothing behind that the next run would meet, such as a service worker, and a cookie goes to no other program.
 *
 * The secret of the run reaches the web view through a file that only its user can read. From then on the page keeps it in
 * its local storage and shows it with whatever it sends. Addresses that the web view loads by itself, pages and pictures,
 * can't show it; for them it sends a cookie, which holds only a digest.
 */
export class Gate {
  readonly #host = `${randomBytes(16).toString("hex")}.localhost`;
  readonly secret = randomBytes(32).toString("base64url");
  readonly #pass = createHash("sha256").update(this.secret).digest("base64url");
  #port = 0;

  /** From now on the container answers at this port. */
  open(port: number): void {
    this.#port = port;
  }

  /** Where the pages of this run live. */
  get origin(): string {
    return `http://${this.#host}:${this.#port}`;
  }

  /** Where the org's login page leads to: an address that the org can know beforehand. Without https many take this name only. */
  get callback(): string {
    return `http://localhost:${this.#port}/signed-in`;
  }

  /** The cookie outlives the browser, as the secret in the page does, so that the address in the browser's history works later, too. */
  get cookie(): string {
    return `pass=${this.#pass}; Path=/; HttpOnly; SameSite=Lax; Max-Age=${YEAR}`;
  }

  isSecret(text: unknown): boolean {
    return typeof text === "string" && isSame(text, this.secret);
  }

  /** Whether a request came to the name of this run, and not to another one that leads here. */
  isForUs({ host = "" }: IncomingHttpHeaders): boolean {
    return isSame(`http://${host}`, this.origin);
  }

  /** Whether the request comes back from a login page. Its `state` will tell whether this container has opened that page. */
  isFromLogin(url: string, { host }: IncomingHttpHeaders): boolean {
    return `http://${host}${url.split("?")[0]}` === this.callback;
  }

  /** Whether the web view of this run sends the request, and no page of another site has a hand in it. */
  isFromOurPage(headers: IncomingHttpHeaders): boolean {
    if (!this.isForUs(headers) || !isOwnDoing(headers, this.origin)) return false;
    return (headers.cookie ?? "").split("; ").some((cookie) => isSame(cookie, `pass=${this.#pass}`));
  }
}

function isOwnDoing(headers: IncomingHttpHeaders, origin: string): boolean {
  if (headers.origin !== undefined) return headers.origin === origin;
  const site = headers["sec-fetch-site"];
  // the login page of the org leads back here; what it may reach that way only shows the application
  return site === "same-origin" || site === "none" || headers["sec-fetch-mode"] === "navigate";
}

function isSame(text: string, expected: string): boolean {
  const digest = (value: string) => createHash("sha256").update(value).digest();
  return timingSafeEqual(digest(text), digest(expected));
}
