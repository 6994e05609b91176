import { type Grant, readLoginAnswer } from "#container/login-answers";
import type { Exchange } from "#container/phone/services";

/**
 * Passes on requests for new tokens. An org may accept each refresh token only once, so if a page closes before the answer comes,
 * the next page gets that answer. If it asked again, the org would refuse, and the technician would have to sign in.
 */
export class Renewals {
  /** The answers that no page has received yet, by what was asked. */
  readonly #answers = new Map<string, Promise<Exchange>>();

  async ask(question: string, page: AbortSignal, send: () => Promise<Exchange>): Promise<Exchange> {
    const answer = this.#answers.get(question) ?? send();
    this.#answers.set(question, answer);
    const isForNextPage = await answer.then(
      (exchange) => page.aborted && grantIn(exchange) !== undefined,
      () => false,
    );
    if (!isForNextPage) this.#answers.delete(question);
    return answer;
  }

  /** Called when the technician signs out. `end` gets the refresh tokens that are still to come, since nobody will keep them. */
  giveUp(end: (refreshToken: string | undefined) => void): void {
    for (const answer of this.#answers.values()) {
      answer.then(
        (exchange) => end(grantIn(exchange)?.refresh_token),
        () => undefined,
      );
    }
    this.#answers.clear();
  }
}

function grantIn({ status, text }: Exchange): Grant | undefined {
  const answer = readLoginAnswer(status, new TextDecoder().decode(text));
  return typeof answer === "object" ? answer : undefined;
}
