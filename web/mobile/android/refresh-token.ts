import { type LoginAnswer, readLoginAnswer } from "#container/login-answers";
import { HTTP, type HttpRequest } from "./http.ts";

/** Milliseconds that a server may take to answer during a sign-in. */
export const PATIENCE = 30_000;

/** What a login server needs to renew a session. Offices' scripts also pass callbacks. */
interface Grant {
  loginUrl: string;
  clientId: string;
  refreshToken: string;
  context?: unknown;
  onSuccess?(session: LoginAnswer): void;
  onError?(reason: string): void;
}

/** The refresh token that is being exchanged, and the login server's answer to come. */
let underWay: { refreshToken: string; answer: Promise<LoginAnswer> } | undefined;

export function getSessionIdFromRefreshToken(grant: Grant): Promise<LoginAnswer> {
  const { context, onSuccess, onError } = grant;
  const answer = exchangeOnce(grant);
  void answer.then((found) =>
    typeof found === "string" ? onError?.call(context, found) : onSuccess?.call(context, found),
  );
  return answer;
}

/** An org may accept each refresh token only once, so all callers with the same one share one answer. */
function exchangeOnce(grant: Grant): Promise<LoginAnswer> {
  const { refreshToken } = grant;
  if (underWay?.refreshToken === refreshToken) return underWay.answer;
  const answer = exchangeToken(grant).finally(() => {
    if (underWay?.answer === answer) underWay = undefined;
  });
  underWay = { refreshToken, answer };
  return answer;
}

async function exchangeToken({ loginUrl, clientId, refreshToken }: Grant): Promise<LoginAnswer> {
  const form = { grant_type: "refresh_token", client_id: clientId, refresh_token: refreshToken };
  try {
    const request = posted(`${loginUrl}/services/oauth2/token`, { ...form, immediate: "true", format: "json" });
    const { status, body } = await HTTP.sendRequest({ ...request, timeout: PATIENCE });
    return readLoginAnswer(status, body);
  } catch {
    return "no answer";
  }
}

/** A request with secrets. They are sent as a form, since servers on the way log addresses. */
export function posted(uri: string, form: Record<string, string>): HttpRequest {
  const headers = [{ Header: "Content-Type", Value: "application/x-www-form-urlencoded" }];
  return { uri, type: "POST", headers, data: `${new URLSearchParams(form)}` };
}
