import { createHash, randomBytes } from "node:crypto";
import { type HttpRequest, type Network, textOf } from "#container/network";
import { parse } from "#container/parse";
import type { Revocations } from "#container/revocations";

/** The org that a technician signs in to, and the id under which it knows the container. */
export interface Org {
  /** The address of its login server. */
  address: string;
  clientId: string;
}

/** What the org gives to somebody who has signed in. */
export interface Tokens {
  access_token: string;
  refresh_token: string;
  instance_url: string;
  /** The identity address of the technician. */
  id: string;
}

/** Thrown when somebody comes from a login page that this container hasn't opened. */
export class Unexpected extends Error {}

/** Thrown when the org refuses the sign-in. The message is the org's reason, in plain words. */
export class Refused extends Error {}

/** How long the org may be silent. */
const PATIENCE = 30_000;
/** How long the technician looks at an empty window before it says that there is no connection. */
const FIRST_PATIENCE = 5000;

/**
 * The login pages that this run has opened, each known by its `state`. Such a page hands over a code, which only this container
 * can turn into tokens. So no page of another site can finish a sign-in, and no token ever appears in an address, which the web
 * view would keep in its history.
 *
 * A page may hand over more than one code: somebody taps twice on a slow line, or returns to the page with the back key.
 */
export class Logins {
  readonly #opened = new Map<string, { verifier: string; callback: string }>();

  constructor(
    private readonly org: Org,
    private readonly network: Network,
    private readonly revocations: Revocations,
  ) {}

  /** The address of a fresh login page, which leads to `callback` in the end; undefined if the org can't be reached. */
  async begin(callback: string): Promise<string | undefined> {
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
    // the front page may lead on to a company's single sign-on, which answers browsers only
    const url = `${this.org.address}/services/oauth2/token`;
    const isReached = await exchange(this.network, { url, method: "HEAD" }, FIRST_PATIENCE).then(
      () => true,
      () => false,
    );
    if (!isReached) return undefined;
    this.#opened.set(state, { verifier, callback });
    return `${this.org.address}/services/oauth2/authorize?${new URLSearchParams(query)}`;
  }

  async finish(answer: URLSearchParams): Promise<Tokens> {
    const login = this.#opened.get(answer.get("state") ?? "");
    if (!login) throw new Unexpected("Nobody has asked to sign in");
    const refusal = answer.get("error_description") ?? answer.get("error");
    if (refusal) throw new Refused(refusal);
    const grant = {
      grant_type: "authorization_code",
      code: answer.get("code") ?? "",
      client_id: this.org.clientId,
      redirect_uri: login.callback,
      code_verifier: login.verifier,
    };
    const request = posted(`${this.org.address}/services/oauth2/token`, grant);
    const tokens = readAnswer<Tokens>(await exchange(this.network, request));
    this.revocations.spare(tokens.refresh_token);
    return tokens;
  }
}

/** A request with secrets. They go as a form, since addresses are written into logs on their way. */
export function posted(url: string, form: Record<string, string>) {
  const headers = { "Content-Type": "application/x-www-form-urlencoded" };
  return { url, method: "POST", headers, body: `${new URLSearchParams(form)}` };
}

/** Reads an answer during the sign-in. If the org refuses, throws its reason. */
export function readAnswer<T>({ status, text }: Exchanged): T {
  const answer = parse<T & { error_description?: string }>(text);
  if (status === 200 && answer) return answer;
  if (answer?.error_description) throw new Refused(answer.error_description);
  throw new Error(`The org refuses the sign-in with status ${status}`);
}

interface Exchanged {
  status: number;
  text: string;
  /** Whether another address has answered, because the request was redirected. */
  redirected: boolean;
}

export function exchange(
  network: Network,
  request: Omit<HttpRequest, "timeout">,
  timeout = PATIENCE,
): Promise<Exchanged> {
  return network.request({ ...request, timeout }, async ({ status, redirected }, chunks) => ({
    status,
    redirected,
    text: await textOf(chunks),
  }));
}
