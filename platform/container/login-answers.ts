import { parse } from "#container/parse";

/** What the login server gives for a refresh token. */
export interface Grant {
  access_token: string;
  /** Only from orgs that accept each refresh token once. */
  refresh_token?: string;
  instance_url?: string;
  id?: string;
}

/**
 * What the login server says to a refresh token. Only "refused" may end a sign-in. "busy" means that the server still works on
 * an earlier request with the same token, and "not now" stands for all its other objections. A server in trouble, or a foreign
 * network with its own log-in page, counts as "no answer".
 */
export type LoginAnswer = Grant | "refused" | "busy" | "not now" | "no answer";

// only these words tell a passing refusal from the end of a sign-in
const BUSY = /already being processed/i;
/** The technician is outside the hours or networks that the office allows. */
const CLOSED = /restricted|login hours/i;

export function readLoginAnswer(status: number, text: string): LoginAnswer {
  const { error, error_description = "", ...grant } = parse<Partial<Grant & Refusal>>(text) ?? {};
  if (grant.access_token) return grant as Grant;
  if (error !== "invalid_grant") return error && status < 500 ? "not now" : "no answer";
  if (BUSY.test(error_description)) return "busy";
  return CLOSED.test(error_description) ? "not now" : "refused";
}

/** Whether a sign-in is over at the login server: it has taken the refresh token back, or doesn't know it any more. */
export function isRevoked(status: number, text: string): boolean {
  if (status === 200) return /^\s*($|\{)/.test(text); // a foreign network answers with a page
  return /^(invalid_token|unsupported_token_type)$/.test(parse<Partial<Refusal>>(text)?.error ?? "");
}

interface Refusal {
  error: string;
  error_description?: string;
}

/** Milliseconds after which the login server has mostly finished with an earlier request. */
const PAUSE = 3000;
/** How often in a row it may be busy before the device gives up for now. */
const MOST_TIMES_BUSY = 3;

/**
 * Asks for new tokens until the answer is certain. A technician who is signed out by mistake in the field doesn't get in again, so
 * the login server has to refuse a refresh token twice.
 */
export class LoginQuestions {
  /** The refresh token that was refused last. */
  #refused?: string;
  /** How often in a row the login server was busy. Once that was too often, other requests don't wait for it as well. */
  #timesBusy = 0;

  async ask(refreshToken: string, send: () => Promise<LoginAnswer>): Promise<LoginAnswer> {
    for (;;) {
      const answer = await send();
      this.#timesBusy = answer === "busy" ? this.#timesBusy + 1 : 0;
      const isPassing = answer === "busy" && this.#timesBusy < MOST_TIMES_BUSY;
      const isDoubtful = answer === "refused" && this.#refused !== refreshToken;
      this.#refused = answer === "refused" ? refreshToken : undefined;
      if (!isPassing && !isDoubtful) return answer;
      await new Promise((resolve) => setTimeout(resolve, PAUSE));
    }
  }
}
