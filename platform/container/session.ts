import { type LoginAnswer, LoginQuestions, readLoginAnswer } from "#container/login-answers";
import { exchange, Logins, type Org, posted, readAnswer, type Tokens } from "#container/logins";
import { type Network, NoAnswer } from "#container/network";
import type { Revocations } from "#container/revocations";
import type { SealedFile } from "#container/sealed-file";
import { Turns } from "#container/turns";

export interface Technician {
  user_id: string;
  username: string;
  locale: string;
  timezone: string;
}

export type SignedIn = Tokens & { technician: Technician; login_url: string };

/** A laptop's session: kept sealed on disk, renewed when the org asks for it, and lost only by signing out. */
export class Session {
  readonly #logins: Logins;
  readonly #turns = new Turns();
  readonly #questions = new LoginQuestions();
  #current?: SignedIn;
  #renewal?: Promise<"renewed" | "revoked" | "unknown">;

  constructor(
    private readonly org: Org,
    private readonly network: Network,
    private readonly store: SealedFile<SignedIn>,
    private readonly revocations: Revocations,
  ) {
    this.#logins = new Logins(org, network, revocations);
    const stored = store.read();
    if (stored?.login_url === org.address) this.#current = stored;
  }

  get current(): SignedIn | undefined {
    return this.#current;
  }

  /** The address of a fresh login page, which leads to `callback` in the end; undefined if the org can't be reached. */
  findLogin(callback: string): Promise<string | undefined> {
    return this.#logins.begin(callback);
  }

  /** Begins a session with what the login page hands over, unless another sign-in counts. */
  async begin(answer: URLSearchParams, isAtWork: () => boolean): Promise<void> {
    const turn = this.#turns.take();
    const tokens = await this.#logins.finish(answer);
    try {
      const technician = readAnswer<Technician>(await this.#askIdentity(tokens, "GET"));
      if (!technician.user_id) throw new Error("The org did not say who has signed in");
      const earlier = this.#current;
      const isColleague = earlier && earlier.technician.user_id !== technician.user_id;
      const colleague = isColleague ? { name: earlier.technician.username, isAtWork: isAtWork() } : undefined;
      if (!this.#turns.counts(turn, colleague)) return;
      this.#keep({ ...tokens, technician, login_url: this.org.address });
      this.#drop(earlier?.refresh_token);
    } finally {
      this.#drop(tokens.refresh_token);
    }
  }

  /**
   * After a refused request, finds out whether its token was to blame, and gets a new one. Requests that are refused at the
   * same time share one renewal. If the org has moved, the token is still good, but the new address comes only with a new
   * token.
   */
  renew(refusedToken: string, hasMoved = false): Promise<"renewed" | "revoked" | "unknown"> {
    if (this.#current && this.#current.access_token !== refusedToken) return Promise.resolve("renewed");
    this.#renewal ??= this.#renew(hasMoved).finally(() => {
      this.#renewal = undefined;
    });
    return this.#renewal;
  }

  async #renew(hasMoved: boolean): Promise<"renewed" | "revoked" | "unknown"> {
    const session = this.#current;
    if (!session) return "unknown";
    try {
      if (!hasMoved && !(await this.#isRefused(session))) return "unknown";
      const answer = await this.#questions.ask(session.refresh_token, () => this.#exchangeToken(session));
      if (typeof answer === "string") return answer === "refused" ? "revoked" : "unknown";
      this.#keep({ ...session, ...answer }); // the answer may also hold another refresh token, or the org's new address
      return "renewed";
    } catch (error) {
      if (error instanceof NoAnswer) return "unknown";
      throw error;
    }
  }

  async #isRefused(session: SignedIn): Promise<boolean> {
    const { status, text } = await this.#askIdentity(session, "POST");
    return status === 401 || (status === 403 && text === "Bad_OAuth_Token");
  }

  /**
   * A login server may redirect this request to the org. The token is lost on the way there, so then the org is asked directly.
   */
  async #askIdentity(tokens: Tokens, method: "GET" | "POST") {
    const ask = (url: string) => exchange(this.network, { url, method, headers: authorization(tokens) });
    const answer = await ask(tokens.id);
    return answer.redirected ? ask(tokens.instance_url + new URL(tokens.id).pathname) : answer;
  }

  async #exchangeToken(session: SignedIn): Promise<LoginAnswer> {
    const { refresh_token } = session;
    const grant = { grant_type: "refresh_token", client_id: this.org.clientId, refresh_token, format: "json" };
    const request = posted(`${this.org.address}/services/oauth2/token`, { ...grant, immediate: "true" });
    const { status, text } = await exchange(this.network, request);
    const answer = readLoginAnswer(status, text);
    if (this.#current === session) return answer;
    // the answer says nothing about whoever has signed in meanwhile
    if (typeof answer === "object") this.#drop(answer.refresh_token);
    return "not now";
  }

  /** Ends a sign-in at the org, unless the session works with it: an org may give the same refresh token again. */
  #drop(token: string | undefined): void {
    if (token && token !== this.#current?.refresh_token) void this.revocations.revoke(token);
  }

  /** Forgets the tokens at once, and tells the org as soon as it can be reached. */
  async end(): Promise<void> {
    const token = this.#current?.refresh_token;
    this.#current = undefined;
    this.store.remove();
    if (token) await this.revocations.revoke(token);
  }

  #keep(session: SignedIn): void {
    this.#current = session;
    this.store.writeIfPossible(session);
  }
}

export function authorization({ access_token }: Pick<Tokens, "access_token">): Record<string, string> {
  return { Authorization: `OAuth ${access_token}` };
}
