import { readLoginAnswer } from "#container/login-answers";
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
      (exchange) => page.aborted && holdsTokens(exchange),
      () => false,
    );
    if (!isForNextPage) this.#answers.delete(question);
    return answer;
  }
}

function holdsTokens({ status, text }: Exchange): boolean {
  return typeof readLoginAnswer(status, new TextDecoder().decode(text)) === "object";
}
