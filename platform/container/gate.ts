import { createHash, randomBytes, timingSafeEqual } from "node:crypto";
import type { IncomingHttpHeaders } from "node:http";

/**
 * Knows the pages of this run from everybody else who can reach the port: pages of other sites, programs of other users.
 *
 * The secret of the run reaches the web view through a file that only its user can read. From then on the page keeps it in
 * its local storage and shows it with whatever it sends. Addresses that the web view loads by itself, pages and pictures,
 * can't show it; for them it sends a cookie. Since cookies also go to other ports of this machine, that holds only a
 * digest, which opens nothing but such addresses.
 */
export class Gate {
  readonly secret = randomBytes(32).toString("base64url");
  readonly #pass = createHash("sha256").update(this.secret).digest("base64url");
  #origin = "";

  /** From now on the container is known under this address, and no other name leads to it. */
  open(origin: string): void {
    this.#origin = origin;
  }

  get cookie(): string {
    return `${this.#namedPass}; Path=/; HttpOnly; SameSite=Lax`;
  }

  /** Named after the port, so that containers side by side don't take each other's place. */
  get #namedPass(): string {
    return `pass-${new URL(this.#origin).port}=${this.#pass}`;
  }

  isSecret(text: unknown): boolean {
    return typeof text === "string" && isSame(text, this.secret);
  }

  /** Whether a request came to this address, and not to a foreign name that leads here. */
  isForUs({ host }: IncomingHttpHeaders): boolean {
    return `http://${host}` === this.#origin;
  }

  /** Whether the web view of this run sends the request, and no page of another site has a hand in it. */
  isFromOurPage(headers: IncomingHttpHeaders): boolean {
    if (!this.isForUs(headers) || !isOwnDoing(headers, this.#origin)) return false;
    return (headers.cookie ?? "").split("; ").some((cookie) => isSame(cookie, this.#namedPass));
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
