import { AbstractResponder, type Responds } from "#lib/api";
import { Deferred, KLOR, type Outcome } from "#lib/utils";

/** Takes the answer of a request back to its screen. */
export class Responder extends AbstractResponder {}

/** Who waits for an answer. Some screens pass a plain function; after a failure it is called without an answer. */
export type Waiting<Answer = unknown> = Responds<Answer> | ((answer?: Answer) => void);

const NOBODY: Responds = { result() {}, fault() {} };

/** A responder in any case, also where nobody waits. */
export function responderOf<Answer>(waiting?: Waiting<Answer>): Responds<Answer> {
  return typeof waiting === "function" ? { result: waiting, fault: () => waiting() } : (waiting ?? NOBODY);
}

/** Makes an answer that can be awaited out of one that comes through a responder. */
export function answerOf<Answer>(ask: (responder: Responds<Answer>) => void): Outcome<Answer> {
  const answer = new Deferred<Answer>();
  ask({ result: (data) => void answer.resolve(data), fault: (reason) => void answer.reject(reason) });
  return answer.promise();
}

KLOR.Package("com.tarvonel.client.mvc.api").Class("Responder", Responder);
