import { isRevoked } from "#container/login-answers";
import { exchange, type Org, posted } from "#container/logins";
import type { Network } from "#container/network";
import type { SealedFile } from "#container/sealed-file";

/** The login server's address for each refresh token. */
export type Revocable = Record<string, string>;

/** Milliseconds until the org is told again. */
const PAUSE = 60_000;

/**
 * Ends sign-ins at the org that nobody uses any more. An org keeps only a few for each technician: one that nobody uses would
 * cost another device its own. Until the org has taken a refresh token back, the device keeps it sealed, for this alone.
 */
export class Revocations {
  readonly #left: Revocable;
  readonly #timer = setInterval(() => this.#tellAgain(), PAUSE).unref();

  constructor(
    private readonly org: Org,
    private readonly network: Network,
    private readonly store: SealedFile<Revocable>,
  ) {
    this.#left = store.read() ?? {};
    this.#tellAgain();
  }

  /** Returns when the org has answered, or can't be reached for now. `patience` is how many milliseconds it may be silent. */
  async revoke(token: string, patience?: number): Promise<void> {
    this.#left[token] = this.org.address;
    this.store.writeIfPossible(this.#left);
    await this.#tell(token, patience);
  }

  /** Called when a token is in use: an org may give the same one again. */
  spare(token: string): void {
    if (!(token in this.#left)) return;
    delete this.#left[token];
    this.store.writeIfPossible(this.#left);
  }

  stop(): void {
    clearInterval(this.#timer);
  }

  #tellAgain(): void {
    for (const [token, address] of Object.entries(this.#left)) if (address === this.org.address) void this.#tell(token);
  }

  async #tell(token: string, patience?: number): Promise<void> {
    const request = posted(`${this.org.address}/services/oauth2/revoke`, { token });
    const answer = await exchange(this.network, request, patience).catch(() => undefined);
    if (answer && isRevoked(answer.status, answer.text)) this.spare(token);
  }
}
