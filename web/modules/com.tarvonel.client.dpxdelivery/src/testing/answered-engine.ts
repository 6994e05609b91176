/*
 * Lets a test supply the replies to engine requests. Answers sit in a map by request name, and one
 * listener per name on the engine's own bus looks up the current answer when a request arrives,
 * then passes its outcome to the request's responder.
 */
import type { Event } from "#lib/api";
import type { EngineEventBus } from "#modules/com.tarvonel.client.dpxconsole/src/api";
import {
  type Answer,
  type Ask,
  type RequestData,
  type RequestName,
  responderOf,
} from "#modules/com.tarvonel.client.mvc/src/api";
import { DeliveryEngineImpl } from "../engine.ts";

type Answering<Name extends RequestName> = (ask: Ask<Name>) => Answer<Name> | PromiseLike<Answer<Name>>;

/** An engine whose requests the test answers. */
export class AnsweredEngine extends DeliveryEngineImpl {
  readonly #bus = new this.busClass(this);
  readonly #answers = new Map<RequestName, unknown>();

  override getEventBus(): EngineEventBus {
    return this.#bus;
  }

  /** The latest answer for a request counts. */
  answer<Name extends RequestName>(name: Name, answering: Answering<Name>): void {
    if (!this.#answers.has(name)) {
      this.#bus.bind(name, async ({ data }: Event<RequestData<Name>>) => {
        const { result, fault } = responderOf(data!.responder);
        const answer = this.#answers.get(name) as Answering<Name>;
        // Calling the answer inside a promise chain sends a synchronous throw to fault, just like
        // a rejection.
        await Promise.resolve(data!.request).then(answer).then(result, fault);
      });
    }
    this.#answers.set(name, answering);
  }
}
