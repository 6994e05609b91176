/*
 * An HTTP server on this machine plays the org. Each request is read whole, kept in `seen`, and
 * answered by what the test has set for its path or else by the usual answer. The usual answers
 * share state: the authorize step stores the challenge that the token step checks, and each
 * refresh changes which refresh token works next. `start` has to finish before `address` or
 * `identity` is read, since the port is known only once the server listens.
 */
import { createHash } from "node:crypto";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { text } from "node:stream/consumers";

export interface SeenRequest {
  method: string;
  url: URL;
  headers: IncomingMessage["headers"];
  body: string;
}

/**
 * An answer has to end the response itself, as nothing does so after it. One that doesn't leaves
 * the client waiting.
 */
type Answer = (response: ServerResponse, request: SeenRequest) => void;

/** An org that does what a test says, faults included. By default it signs one technician in and echoes requests. */
export class ScriptedOrg {
  readonly seen: SeenRequest[] = [];
  /** Tokens that the org accepts. */
  accessTokens = new Set(["access-1"]);
  /** The id of the next technician who signs in. */
  technician = "0051";
  /** Answers that the test sets, by path. */
  readonly answers = new Map<string, Answer>();
  #challenge?: string;
  /** The number of the refresh token that the org accepts: each works only once. */
  #refreshToken = 1;
  #server = createServer((request, response) => void this.#serve(request, response));

  static async start(): Promise<ScriptedOrg> {
    const org = new ScriptedOrg();
    // Port 0 lets the system choose a free port, so that several orgs can run at once.
    await new Promise<void>((resolve) => org.#server.listen(0, "127.0.0.1", resolve));
    return org;
  }

  get address(): string {
    return `http://127.0.0.1:${(this.#server.address() as AddressInfo).port}`;
  }

  get identity(): string {
    return `${this.address}/id/00D1/${this.technician}`;
  }

  stop(): void {
    this.#server.close();
    // `close` only refuses new connections; open ones, such as a request that was never answered,
    // would keep the server alive.
    this.#server.closeAllConnections();
  }

  async #serve(incoming: IncomingMessage, response: ServerResponse): Promise<void> {
    const { method = "", headers } = incoming;
    const request = { method, headers, url: new URL(incoming.url!, this.address), body: await text(incoming) };
    this.seen.push(request);
    // The query plays no part in the choice, and an answer set by the test also replaces the check
    // of the access token.
    const answer = this.answers.get(request.url.pathname) ?? this.#usual(request);
    answer(response, request);
  }

  #usual({ url, headers, method, body }: SeenRequest): Answer {
    const tokens = {
      access_token: "access-1",
      refresh_token: `refresh-${this.#refreshToken}`,
      instance_url: this.address,
      id: this.identity,
    };
    if (url.pathname === "/services/oauth2/authorize") {
      const { redirect_uri, state = "", code_challenge } = Object.fromEntries(url.searchParams);
      this.#challenge = code_challenge;
      const answer = new URLSearchParams({ code: "code-1", state });
      return (response) => response.writeHead(302, { Location: `${redirect_uri}?${answer}` }).end();
    }
    if (url.pathname === "/services/oauth2/token") {
      const { code, code_verifier = "", refresh_token } = Object.fromEntries(new URLSearchParams(body));
      const isRight = createHash("sha256").update(code_verifier).digest("base64url") === this.#challenge;
      if (code === "code-1" && isRight) return json(200, tokens);
      // A wrong code or verifier ends here too: without a refresh token, undefined differs from
      // "refresh-1".
      if (refresh_token !== tokens.refresh_token) return json(400, { error: "invalid_grant" });
      this.accessTokens.add("access-2");
      // Counts up before it answers: "refresh-1" brings "refresh-2", and sending "refresh-1" again
      // gets a 400.
      return json(200, { access_token: "access-2", refresh_token: `refresh-${++this.#refreshToken}` });
    }
    if (url.pathname === "/services/oauth2/revoke") return json(200, {});
    // "OAuth access-1" becomes "access-1". A missing header becomes the empty text, which isn't
    // among the default tokens.
    if (!this.accessTokens.has(headers.authorization?.replace("OAuth ", "") ?? "")) {
      return json(401, [{ errorCode: "INVALID_SESSION_ID", message: "Session expired or invalid" }]);
    }
    if (url.href === this.identity) {
      return json(200, {
        user_id: this.technician,
        username: "tech@demo.example",
        timezone: "Europe/Berlin",
        locale: "en_US",
      });
    }
    return json(200, { method, body });
  }
}

export function json(status: number, value: unknown): Answer {
  return (response) => response.writeHead(status, { "Content-Type": "application/json" }).end(JSON.stringify(value));
}
