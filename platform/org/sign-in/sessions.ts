import { createHash, randomBytes, randomUUID } from "node:crypto";

export interface Session {
  id: string;
  userId: string;
  accessTokens: Set<string>;
}

/** The details of a login, kept until its code is turned into tokens. */
interface Login {
  userId: string;
  clientId: string;
  callback: string;
  /** The hash of a secret that only the asking program knows. */
  challenge: string;
}

/** A session as it is stored on the disk: nobody who reads it can use it. */
export type KeptSession = [refreshTokenHash: string, id: string, userId: string];

/** Short, since the program that gets a code turns it into tokens at once. */
const CODE_LIFE = 60_000;

/** The sessions of everybody who is signed in, and their tokens. */
export class Sessions {
  /** Keyed by the hash of their refresh token. */
  readonly #sessions = new Map<string, Session>();
  readonly #byAccessToken = new Map<string, Session>();
  readonly #logins = new Map<string, Login>();

  begin(userId: string): { accessToken: string; refreshToken: string } {
    const refreshToken = newToken("5Aep");
    const session: Session = { id: randomUUID(), userId, accessTokens: new Set() };
    this.#sessions.set(hashOf(refreshToken), session);
    return { accessToken: this.#admit(session), refreshToken };
  }

  /** Issues another access token. The earlier ones stay valid, since requests may be under way with them. */
  renew(refreshToken: string): { accessToken: string; userId: string } | undefined {
    const session = this.#sessions.get(hashOf(refreshToken));
    return session && { accessToken: this.#admit(session), userId: session.userId };
  }

  end(refreshToken: string): void {
    const hash = hashOf(refreshToken);
    for (const token of this.#sessions.get(hash)?.accessTokens ?? []) this.#byAccessToken.delete(token);
    this.#sessions.delete(hash);
  }

  find(accessToken: string): Session | undefined {
    return this.#byAccessToken.get(accessToken);
  }

  /** Makes every access token invalid, as if it had become too old. */
  expireAccessTokens(): void {
    this.#byAccessToken.clear();
  }

  /** Ends all sessions, as if an administrator had revoked everybody's access. */
  endAll(): void {
    this.expireAccessTokens();
    this.#sessions.clear();
  }

  /** Returns a code for a callback's address, which must not contain a token. */
  remember(login: Login): string {
    const code = newToken("aPrx");
    this.#logins.set(code, login);
    setTimeout(() => this.#logins.delete(code), CODE_LIFE).unref();
    return code;
  }

  /** Each code works only once, and only for a short time. */
  redeem(code: string): Login | undefined {
    const login = this.#logins.get(code);
    this.#logins.delete(code);
    return login;
  }

  /** Access tokens are not stored: clients renew them. */
  kept(): KeptSession[] {
    return Array.from(this.#sessions, ([hash, { id, userId }]) => [hash, id, userId]);
  }

  restore(sessions: KeptSession[]): void {
    for (const [hash, id, userId] of sessions) this.#sessions.set(hash, { id, userId, accessTokens: new Set() });
  }

  #admit(session: Session): string {
    const token = newToken("00D!");
    session.accessTokens.add(token);
    this.#byAccessToken.set(token, session);
    return token;
  }
}

function newToken(prefix: string): string {
  return prefix + randomBytes(32).toString("base64url");
}

function hashOf(token: string): string {
  return createHash("sha256").update(token).digest("base64url");
}
