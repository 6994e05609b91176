import { isOutsideLoginHours } from "#container/login-hours";
import { HTTP, type HttpRequest } from "./http.ts";

/** What the login server returns for a refresh token. */
export interface Grant {
  access_token: string;
  /** Only from orgs that accept each refresh token once. */
  refresh_token?: string;
  instance_url?: string;
  id?: string;
}

/** The login server's own words for why it gives no token. */
export interface Refusal {
  error: string;
  error_description?: string;
}

/** Milliseconds that a server may take to answer during a sign-in. */
export const PATIENCE = 30_000;

/** The refresh token that is being exchanged, and the login server's answer to come. */
let underWay: { refreshToken: string; answer: Promise<Grant | Refusal | undefined> } | undefined;

/** An org may accept each refresh token only once, so all callers with the same one share one answer. */
export function getSessionIdFromRefreshToken(
  loginUrl: string,
  clientId: string,
  refreshToken: string,
): Promise<Grant | Refusal | undefined> {
  if (underWay?.refreshToken === refreshToken) return underWay.answer;
  const answer = exchangeToken(loginUrl, clientId, refreshToken).finally(() => {
    if (underWay?.answer === answer) underWay = undefined;
  });
  underWay = { refreshToken, answer };
  return answer;
}

/**
 * Only the login server itself can refuse. Timeouts, server errors and the login pages of public networks count as no answer.
 */
async function exchangeToken(
  loginUrl: string,
  clientId: string,
  refreshToken: string,
): Promise<Grant | Refusal | undefined> {
  const form = { grant_type: "refresh_token", client_id: clientId, refresh_token: refreshToken };
  try {
    const request = posted(`${loginUrl}/services/oauth2/token`, { ...form, immediate: "true", format: "json" });
    const { status, body } = await HTTP.sendRequest({ ...request, timeout: PATIENCE });
    const { error, ...grant } = JSON.parse(body) as Partial<Grant & Refusal>;
    if (grant.access_token) return grant as Grant;
    if (isOutsideLoginHours(grant)) return undefined;
    return error && (error === "invalid_grant" || [400, 401, 403].includes(status)) ? { error } : undefined;
  } catch {
    return undefined;
  }
}

/** A request with secrets. They are sent as a form, since servers on the way log addresses. */
export function posted(uri: string, form: Record<string, string>): HttpRequest {
  const headers = [{ Header: "Content-Type", Value: "application/x-www-form-urlencoded" }];
  return { uri, type: "POST", headers, data: `${new URLSearchParams(form)}` };
}
