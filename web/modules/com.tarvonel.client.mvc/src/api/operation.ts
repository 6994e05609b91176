import { AbstractOperation, type EventDispatcher } from "#lib/api";
import { isOutcome, KLOR, Answer as Result } from "#lib/utils";
import type { Answer, Ask, RequestName } from "./request.ts";
import { responderOf, type Waiting } from "./responder.ts";

/**
 * Does the work of one request.
 *
 *     class GetTasksList extends Operation<"TASKS.GET_TASKS_LIST"> {
 *       protected override async perform({ open }: { open: boolean }) { … return tasks; }
 *     }
 */
export class Operation<Name extends RequestName = RequestName> extends AbstractOperation {
  #eventBus?: EventDispatcher;

  /** The bus of the engine that asked, for events about the screen. */
  getEventBus(): EventDispatcher {
    return this.#eventBus!;
  }

  setEventBus(eventBus: EventDispatcher): void {
    this.#eventBus = eventBus;
  }

  /** Called by the model. The responder is called exactly once, whatever happens to the work. */
  override performAsync(request: Ask<Name>, waiting?: Waiting<Answer<Name>>): void {
    const { perform, performAsync } = Operation.prototype;
    // the subclass answers the responder itself, and has only called `super`
    if (this.perform === perform && this.performAsync !== performAsync) return;

    const responder = responderOf(waiting);
    Result.of(this.#attempt(withoutNulls(request)))
      .done((answer) => onItsOwn(() => responder.result(answer)))
      .fail((reason: unknown) => onItsOwn(() => responder.fault(reason)));
  }

  /** Does the work, and returns the answer. */
  protected perform(_request: Ask<Name>): Answer<Name> | PromiseLike<Answer<Name>> {
    throw new Error(`${this.getClassName()} does nothing`);
  }

  /** A subclass may return an answer for the responder after a failure. Otherwise the responder's `fault` is called. */
  protected recover(reason: unknown, _request: Ask<Name>): Answer<Name> | PromiseLike<Answer<Name>> {
    throw reason;
  }

  /** What `perform` returns without a promise is answered at once. */
  #attempt(request: Ask<Name>): Answer<Name> | PromiseLike<Answer<Name>> {
    try {
      const answer = this.perform(request);
      return isOutcome(answer) ? this.#wait(answer, request) : answer;
    } catch (reason) {
      return this.#wait(Promise.reject(reason), request);
    }
  }

  async #wait(work: PromiseLike<unknown>, request: Ask<Name>): Promise<Answer<Name>> {
    try {
      return (await work) as Answer<Name>;
    } catch (reason) {
      KLOR.getLoggingService().getLogger("MVC-OPERATION").error(reason);
      return this.recover(reason, request);
    }
  }
}

/** Tells the caller at once. An error in the caller's own code is reported, and isn't one of the operation. */
function onItsOwn(tell: () => unknown): void {
  void new Promise((told) => told(tell()));
}

/**
 * Callers may leave out the request if it has no parameters. Other modules write null for a parameter that they leave out, and a
 * default stands in for `undefined` only.
 */
function withoutNulls<Request>(request?: Request | null): Request {
  if (!Object.values(request ?? {}).includes(null)) return request ?? ({} as Request);
  return Object.fromEntries(Object.entries(request!).filter(([, value]) => value !== null)) as Request;
}

KLOR.Package("com.tarvonel.client.mvc.api").Class("Operation", Operation);
