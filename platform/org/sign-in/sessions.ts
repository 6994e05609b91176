import { randomBytes, randomUUID } from "node:crypto";

export interface Session {
  id: string;
  userId: string;
  refreshToken: string;
  accessTokens: Set<string>;
}

/** What a login page's code stands for until it is turned into tokens. */
interface Login {
  userId: string;
  clientId: string;
  callback: string;
  /** The hash of a secret that only the asking program knows. */
  challenge: string;
}

/** Who is signed in, with which tokens. */
export class Sessions {
  readonly #byRefreshToken = new Map<string, Session>();
  readonly #byAccessToken = new Map<string, Session>();
  readonly #logins = new Map<string, Login>();

  begin(userId: string): { accessToken: string; refreshToken: string } {
    const session: Session = {
      id: randomUUID(),
      userId,
      refreshToken: newToken("5Aep"),
      accessTokens: new Set(),
    };
    this.#byRefreshToken.set(session.refreshToken, session);
    return { accessToken: this.#admit(session), refreshToken: session.refreshToken };
  }

  /** Another access token. The earlier ones stay good, since requests may be under way with them. */
  renew(refreshToken: string): { accessToken: string; userId: string } | undefined {
    const session = this.#byRefreshToken.get(refreshToken);
    return session && { accessToken: this.#admit(session), userId: session.userId };
  }

  end(refreshToken: string): void {
    const session = this.#byRefreshToken.get(refreshToken);
    this.#byRefreshToken.delete(refreshToken);
    for (const token of session?.accessTokens ?? []) this.#byAccessToken.delete(token);
  }

  find(accessToken: string): Session | undefined {
    return this.#byAccessToken.get(accessToken);
  }

  /** As if every access token had become too old. */
  expireAccessTokens(): void {
    this.#byAccessToken.clear();
  }

  /** As if an administrator had taken away everybody's access. */
  endAll(): void {
    this.expireAccessTokens();
    this.#byRefreshToken.clear();
  }

  /** A code for the address of a callback, where no token may stand. */
  remember(login: Login): string {
    const code = newToken("aPrx");
    this.#logins.set(code, login);
    return code;
  }

  /** Each code serves once. */
  redeem(code: string): Login | undefined {
    const login = this.#logins.get(code);
    this.#logins.delete(code);
    return login;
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
