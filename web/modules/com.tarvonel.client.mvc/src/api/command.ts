import { AbstractCommand, type EventDispatcher, type Responds } from "#lib/api";
import { KLOR, type Outcome } from "#lib/utils";
import type { Controller } from "../impl/controller.ts";
import type { Answer, Ask, Question, RequestName } from "./request.ts";
import { answerOf, responderOf, type Waiting } from "./responder.ts";

/** Handles one request: it may check the request, or combine several operations, which do the work. */
export class Command<Name extends RequestName = RequestName> extends AbstractCommand {
  #controller?: Controller;
  #eventBus?: EventDispatcher;

  setController(controller: Controller): void {
    this.#controller = controller;
  }

  getController(): Controller {
    return this.#controller!;
  }

  setEventBus(eventBus: EventDispatcher): void {
    this.#eventBus = eventBus;
  }

  getEventBus(): EventDispatcher {
    return this.#eventBus!;
  }

  /**
   * Answers the responder, or lets an operation do it. If this method is `async` and fails, the responder's `fault` is called.
   */
  override executeAsync(_request: Ask<Name>, _responder?: Waiting<Answer<Name>>): void | PromiseLike<void> {}

  /** Passes a request to the operation that the loaded modules configure under the id. */
  protected _executeOperationAsync<Id extends RequestName>(
    request: Ask<Id>,
    responder: Waiting<Answer<Id>> | undefined,
    options: { operationId: Id },
  ): void {
    this.getController().getModel().executeOperationAsync(request, responder, options, this.getEventBus());
  }

  /** The same for a command that needs the answer itself. */
  protected operate<Id extends RequestName>(operationId: Id, ...[ask]: Question<Id>): Outcome<Answer<Id>> {
    return answerOf((responder) => this._executeOperationAsync(ask as Ask<Id>, responder, { operationId }));
  }
}

/** A command that passes itself as the responder of its operation, and so sees the answer before the screen does. */
export class CommandWithResponder<Name extends RequestName = RequestName>
  extends Command<Name>
  implements Responds<Answer<Name>>
{
  #responder?: Responds<Answer<Name>>;

  override executeAsync(request: Ask<Name>, responder?: Waiting<Answer<Name>>): void | PromiseLike<void> {
    super.executeAsync(request, responder);
    this.#responder = responder && responderOf(responder);
  }

  result(data?: Answer<Name>): void {
    this.#responder?.result(data as Answer<Name>);
  }

  /**
   * Without a responder, `result` is called without an answer: a subclass may pass it on there to other code that still waits.
   */
  fault(reason: unknown): void {
    if (this.#responder) this.#responder.fault(reason);
    else this.result();
  }
}

/**
 * The command for a request that is only passed on to its operation:
 *
 *     commands.Class("GetTasksList", relay("TASKS.GET_TASKS_LIST"));
 */
export function relay<Id extends RequestName>(operationId: Id): new () => Command<Id> {
  return class extends Command<Id> {
    override executeAsync(request: Ask<Id>, responder?: Waiting<Answer<Id>>): void {
      this._executeOperationAsync(request, responder, { operationId });
    }
  };
}

const api = KLOR.Package("com.tarvonel.client.mvc.api");
api.Class("Command", Command);
api.Class("CommandWithResponder", CommandWithResponder);
