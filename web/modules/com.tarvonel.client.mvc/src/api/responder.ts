import { AbstractResponder, type Responds } from "#lib/api";
import { Deferred, KLOR, type Outcome } from "#lib/utils";

/** Passes the answer to a request back to its screen. */
export class Responder extends AbstractResponder {}

/** The receiver of an answer. Some screens pass a plain function, which is called without an answer after a failure. */
export type Waiting<Answer = unknown> = Responds<Answer> | ((answer?: Answer) => void);

const NOBODY: Responds = { result() {}, fault() {} };

/** Always returns a responder, even if nobody waits for the answer. */
export function responderOf<Answer>(waiting?: Waiting<Answer>): Responds<Answer> {
  return typeof waiting === "function" ? { result: waiting, fault: () => waiting() } : (waiting ?? NOBODY);
}

/** Turns an answer that comes through a responder into one that can be awaited. */
export function answerOf<Answer>(ask: (responder: Responds<Answer>) => void): Outcome<Answer> {
  const answer = new Deferred<Answer>();
  ask({ result: (data) => void answer.resolve(data), fault: (reason) => void answer.reject(reason) });
  return answer.promise();
}

KLOR.Package("com.tarvonel.client.mvc.api").Class("Responder", Responder);
