/*
 * Signs in to an org over HTTP and sends requests with the token it gets. signIn posts the name
 * and password, takes a code from the redirect and exchanges it for two tokens, which visitor()
 * keeps for its methods. Those share send(), which returns refusals as ordinary answers with their
 * status, so callers have to check it; a broken connection rejects.
 */
import { createHash, randomUUID } from "node:crypto";
import type { Org } from "#org/org";

/** Somebody who is signed in and sends requests to the org as a client does. */
export interface Visitor {
  token: string;
  refreshToken: string;
  get<T = Record<string, unknown>>(path: string): Promise<Answer<T>>;
  post<T = Record<string, unknown>>(path: string, body?: unknown, headers?: Record<string, string>): Promise<Answer<T>>;
  /** Runs a query in the CRM's query language and returns the rows. */
  query<Row = Record<string, string>>(text: string): Promise<Row[]>;
  /** Continues with the same session, even if the org was restarted. */
  renewAt(org: Org): Promise<Visitor>;
}

export interface Answer<T> {
  status: number;
  /**
   * Parsed if the answer is JSON, otherwise the plain text, whatever T says.
   */
  body: T;
  /** When the answer was made, by the org's clock. */
  date: string;
}

export async function signIn(org: Pick<Org, "address">, username = "tech@demo.example"): Promise<Visitor> {
  const verifier = randomUUID();
  const client = { client_id: "field-service", redirect_uri: "http://localhost/signed-in" };
  // The login gets only the hash of the verifier. The verifier itself follows with the code, which
  // proves that both requests come from the same client.
  const code_challenge = createHash("sha256").update(verifier).digest("base64url");
  const query = { ...client, response_type: "code", code_challenge };
  // The redirect isn't followed, because its address is all that is needed: it contains the code.
  // Without such an address, the next step throws.
  const login = await fetch(`${org.address}/services/oauth2/authorize?${new URLSearchParams(query)}`, {
    method: "POST",
    body: new URLSearchParams({ username, password: "demo" }),
    redirect: "manual",
  });
  const code = new URL(login.headers.get("location")!).searchParams.get("code")!;
  const grant = { ...client, grant_type: "authorization_code", code, code_verifier: verifier };
  const answer = await fetch(`${org.address}/services/oauth2/token`, {
    method: "POST",
    body: new URLSearchParams(grant),
  });
  const { access_token, refresh_token } = await answer.json();
  return visitor(org, access_token, refresh_token);
}

function visitor(org: Pick<Org, "address">, token: string, refreshToken: string): Visitor {
  async function send<T>(path: string, request: RequestInit): Promise<Answer<T>> {
    // The token comes last, so it replaces an Authorization header among the given ones.
    const headers = { ...(request.headers as object), Authorization: `OAuth ${token}` };
    const answer = await fetch(org.address + path, { ...request, headers });
    // read files so that each byte becomes one character
    const text = path.endsWith("/Body")
      ? Buffer.from(await answer.arrayBuffer()).toString("latin1")
      : await answer.text();
    const date = answer.headers.get("date") ?? "";
    return { status: answer.status, body: isJson(answer) ? JSON.parse(text) : text, date };
  }
  return {
    token,
    refreshToken,
    get: (path) => send(path, {}),
    post: (path, body, given) => {
      const headers = { "Content-Type": "application/json", ...given };
      // A string is sent as it stands, so callers can post other formats along with their own
      // Content-Type.
      return send(path, { method: "POST", headers, body: typeof body === "string" ? body : JSON.stringify(body) });
    },
    async query<Row>(text: string) {
      const rows: Row[] = [];
      let path: string | undefined = `/services/data/v35.0/query?${new URLSearchParams({ q: text })}`;
      // Follows the pages until one names no successor: with 10 records a page, 25 rows take three
      // requests. A refusal has no records, so the push throws.
      while (path) {
        const { body }: Answer<{ records: Row[]; nextRecordsUrl?: string }> = await send(path, {});
        rows.push(...body.records);
        path = body.nextRecordsUrl;
      }
      return rows;
    },
    async renewAt(other) {
      const body = new URLSearchParams({ grant_type: "refresh_token", refresh_token: refreshToken });
      const answer = await fetch(`${other.address}/services/oauth2/token`, { method: "POST", body });
      // Keeps the old refresh token and returns a new visitor; this one goes on using its old
      // access token.
      return visitor(other, (await answer.json()).access_token, refreshToken);
    },
  };
}

/**
 * Compares only the beginning, since a charset may follow the type.
 */
function isJson({ headers }: Response): boolean {
  return headers.get("content-type")?.startsWith("application/json") ?? false;
}
