import { AbstractCommand, type EventDispatcher, type Responds } from "#lib/api";
import { KLOR } from "#lib/utils";
import type { Controller } from "../impl/controller.ts";

/** Decides what a request needs: it may check or combine before operations do the work. Made for one request. */
export class Command extends AbstractCommand {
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

  /** Hands the request to the operation that the loaded modules configure under the id. */
  protected _executeOperationAsync(request: unknown, responder: unknown, options: { operationId: string }): void {
    this.getController().getModel().executeOperationAsync(request, responder, options, this.getEventBus());
  }
}

/** A command that answers a plain function. It passes itself as the responder of its operation. */
export class CommandWithResponder extends Command implements Responds {
  #answer?: (data: unknown) => void;

  override executeAsync(request: unknown, responder?: unknown): void {
    super.executeAsync(request, responder);
    this.#answer = responder as (data: unknown) => void;
  }

  result(data: unknown): void {
    this.#answer?.(data);
  }

  fault(_data: unknown): void {}
}

const api = KLOR.Package("com.tarvonel.client.mvc.api");
api.Class("Command", Command);
api.Class("CommandWithResponder", CommandWithResponder);
