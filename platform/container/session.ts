import { createHash, randomBytes } from "node:crypto";
import { type HttpRequest, type Network, NoAnswer, textOf } from "#container/network";
import type { SealedFile } from "#container/sealed-file";

/** The org that a technician signs in to, and by which name the container is known there. */
export interface Org {
  /** The address of its login server. */
  address: string;
  clientId: string;
}

/** What the org's login page hands over. */
export interface Tokens {
  access_token: string;
  refresh_token: string;
  instance_url: string;
  /** The identity address of the technician. */
  id: string;
}

export interface Technician {
  user_id: string;
  username: string;
  locale: string;
  timezone: string;
}

export type SignedIn = Tokens & { technician: Technician; login_url: string };

/** How long the login server may be silent. */
const PATIENCE = 30_000;
/** How long the technician looks at an empty window before he reads that there is no connection. */
const FIRST_PATIENCE = 5000;

/** A laptop's session: kept sealed on disk, renewed when the org asks for it, and lost only by signing out. */
export class Session {
  #current?: SignedIn;
  /** The login page that is open now. */
  #login?: { state: string; verifier: string; callback: string };
  #renewal?: Promise<"renewed" | "revoked" | "unknown">;

  constructor(
    private readonly org: Org,
    private readonly network: Network,
    private readonly store: SealedFile<SignedIn>,
  ) {
    const stored = store.read();
    if (stored?.login_url === org.address) this.#current = stored;
  }

  get current(): SignedIn | undefined {
    return this.#current;
  }

  /** The address of a fresh login page, which leads to `callback` in the end; nothing when the org is out of reach. */
  async findLogin(callback: string): Promise<string | undefined> {
    const [state, verifier] = [randomBytes(32).toString("base64url"), randomBytes(32).toString("base64url")];
    const query = {
      response_type: "code",
      client_id: this.org.clientId,
      redirect_uri: callback,
      state,
      code_challenge: createHash("sha256").update(verifier).digest("base64url"),
      code_challenge_method: "S256",
      prompt: "login",
    };
    const isReached = await this.#ask({ url: this.org.address, method: "HEAD" }, FIRST_PATIENCE).then(
      () => true,
      () => false,
    );
    if (!isReached) return undefined;
    this.#login = { state, verifier, callback };
    return `${this.org.address}/services/oauth2/authorize?${new URLSearchParams(query)}`;
  }

  /**
   * Begins a session with what the login page hands over: a code, which only this container can turn into tokens. So no
   * token ever stands in an address, and with it in the history of the web view.
   */
  async begin(answer: URLSearchParams): Promise<void> {
    const login = this.#login;
    this.#login = undefined;
    if (!login || answer.get("state") !== login.state) throw new Error("Nobody has asked to sign in");

    const grant = {
      grant_type: "authorization_code",
      code: answer.get("code") ?? "",
      client_id: this.org.clientId,
      redirect_uri: login.callback,
      code_verifier: login.verifier,
    };
    const tokens = await this.#read<Tokens>({
      url: `${this.org.address}/services/oauth2/token`,
      method: "POST",
      headers: { "Content-Type": "application/x-www-form-urlencoded" },
      body: `${new URLSearchParams(grant)}`,
    });
    const technician = await this.#read<Technician>({ url: tokens.id, method: "GET", headers: authorization(tokens) });
    this.#keep({ ...tokens, technician, login_url: this.org.address });
  }

  async #read<T>(request: Omit<HttpRequest, "timeout">): Promise<T> {
    const { status, text } = await this.#ask(request);
    const answer = parse<T>(text);
    if (status !== 200 || !answer) throw new Error(`The org refuses the sign-in with status ${status}`);
    return answer;
  }

  /**
   * After a refused request: finds out whether its token is to blame, and gets another one. Requests that are refused
   * side by side share one renewal.
   */
  renew(refusedToken: string): Promise<"renewed" | "revoked" | "unknown"> {
    if (this.#current && this.#current.access_token !== refusedToken) return Promise.resolve("renewed");
    this.#renewal ??= this.#renew().finally(() => {
      this.#renewal = undefined;
    });
    return this.#renewal;
  }

  async #renew(): Promise<"renewed" | "revoked" | "unknown"> {
    const session = this.#current;
    if (!session) return "unknown";
    try {
      if (!(await this.#isRefused(session))) return "unknown";
      const { status, text } = await this.#ask({ url: this.#refreshAddress(session), method: "POST" });
      const answer = parse<Partial<Tokens> & { error?: string }>(text);
      if (answer?.error === "invalid_grant") return "revoked";
      // a foreign network answers with its own log-in page, which says nothing about the session
      if (status !== 200 || !answer?.access_token || this.#current !== session) return "unknown";
      this.#keep({ ...session, access_token: answer.access_token });
      return "renewed";
    } catch (error) {
      if (error instanceof NoAnswer) return "unknown";
      throw error;
    }
  }

  async #isRefused(session: SignedIn): Promise<boolean> {
    const { status, text } = await this.#ask({ url: session.id, method: "POST", headers: authorization(session) });
    return status === 401 || (status === 403 && text === "Bad_OAuth_Token");
  }

  #refreshAddress({ refresh_token }: SignedIn): string {
    const query = { grant_type: "refresh_token", client_id: this.org.clientId, refresh_token, format: "json" };
    return `${this.org.address}/services/oauth2/token?${new URLSearchParams({ ...query, immediate: "true" })}`;
  }

  /** Forgets the tokens at once, and tells the org when it can be reached. */
  async end(): Promise<void> {
    const token = this.#current?.refresh_token;
    this.#current = undefined;
    this.store.remove();
    if (!token) return;
    const url = `${this.org.address}/services/oauth2/revoke?${new URLSearchParams({ token })}`;
    await this.#ask({ url, method: "GET" }).catch(() => undefined);
  }

  #keep(session: SignedIn): void {
    this.#current = session;
    this.store.write(session);
  }

  #ask(request: Omit<HttpRequest, "timeout">, timeout = PATIENCE): Promise<{ status: number; text: string }> {
    return this.network.request({ ...request, timeout }, async ({ status }, chunks) => ({
      status,
      text: await textOf(chunks),
    }));
  }
}

export function authorization({ access_token }: Pick<Tokens, "access_token">): Record<string, string> {
  return { Authorization: `OAuth ${access_token}` };
}

function parse<T>(text: string): T | undefined {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
