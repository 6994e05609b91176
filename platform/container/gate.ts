import { createHash, randomBytes, timingSafeEqual } from "node:crypto";
import type { IncomingHttpHeaders } from "node:http";

/** In seconds: longer than any run. */
const YEAR = 31_536_000;

/**
 * Tells the pages of this run from everybody else who can reach the port: pages of other sites, and programs of other users.
 *
 * Each run has a host name of its own, which only its pages know. So a program that takes the port while the container is off
 * can't leave anything behind for the next run, such as a service worker, and never gets the cookie.
 *
 * The secret of the run reaches the web view through a file that only its user can read. The page then keeps it in its local
 * storage, and sends it with every request. Where the web view loads pages and pictures by itself, it can't add the secret; it
 * sends a cookie instead, which holds only a digest.
 */
export class Gate {
  readonly #host = `${randomBytes(16).toString("hex")}.localhost`;
  readonly secret = randomBytes(32).toString("base64url");
  readonly #pass = createHash("sha256").update(this.secret).digest("base64url");
  #port = 0;

  /** Called when the container has begun to listen at this port. */
  open(port: number): void {
    this.#port = port;
  }

  /** The origin of this run's pages. */
  get origin(): string {
    return `http://${this.#host}:${this.#port}`;
  }

  /**
   * Where the org's login page leads to: an address that the org knows beforehand. Without https, many accept only "localhost".
   */
  get callback(): string {
    return `http://localhost:${this.#port}/signed-in`;
  }

  /**
   * The cookie outlives the browser, as the secret in the page does, so that an address from the browser's history works later.
   */
  get cookie(): string {
    return `pass=${this.#pass}; Path=/; HttpOnly; SameSite=Lax; Max-Age=${YEAR}`;
  }

  isSecret(text: unknown): boolean {
    return typeof text === "string" && isSame(text, this.secret);
  }

  /** Whether a request was sent to this run's own host name, and not to another name that leads here. */
  isForUs({ host = "" }: IncomingHttpHeaders): boolean {
    return isSame(`http://${host}`, this.origin);
  }

  /** Whether the request comes back from a login page. Its `state` will tell whether this container has opened that page. */
  isFromLogin(url: string, { host }: IncomingHttpHeaders): boolean {
    return `http://${host}${url.split("?")[0]}` === this.callback;
  }

  /** Whether the request comes from this run's web view, and no page of another site has caused it. */
  isFromOurPage(headers: IncomingHttpHeaders): boolean {
    if (!this.isForUs(headers) || !isOwnDoing(headers, this.origin)) return false;
    return (headers.cookie ?? "").split("; ").some((cookie) => isSame(cookie, `pass=${this.#pass}`));
  }
}

function isOwnDoing(headers: IncomingHttpHeaders, origin: string): boolean {
  if (headers.origin !== undefined) return headers.origin === origin;
  const site = headers["sec-fetch-site"];
  // requests from other sites are refused, but the org's login page may lead back here; that only shows the application
  return site === "same-origin" || site === "none" || headers["sec-fetch-mode"] === "navigate";
}

function isSame(text: string, expected: string): boolean {
  const digest = (value: string) => createHash("sha256").update(value).digest();
  return timingSafeEqual(digest(text), digest(expected));
}
