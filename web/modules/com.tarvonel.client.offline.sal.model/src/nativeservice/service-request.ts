import { Event, EventDispatcher, getBlockableScreen } from "#lib/api";
import { KLOR, type Outcome } from "#lib/utils";
import type { Command } from "./abstract-client.ts";
import { Facade } from "./facade.ts";
import type { ServiceResponse } from "./service-response.ts";

/** "REQUEST_COMPLETED" or "REQUEST_ERROR" with the response, or "CALLBACK_ERROR" when a handler of the outcome has failed. */
export class ServiceRequestEvent<Response extends ServiceResponse = ServiceResponse> extends Event<Response> {}

/** A request to the container: `Asked` is its argument, `Answer` the content of its response. */
export abstract class ServiceRequest<Asked = undefined, Answer extends object = object> extends EventDispatcher {
  constructor(protected readonly __parent = Facade) {
    super();
  }

  /**
   * Sends the request. Its event handlers are told the outcome. Code that awaits it catches a `ServiceRequestError` when
   * it fails.
   */
  execute(...[asked]: Arguments<Asked>): Outcome<ServiceResponse & Answer> {
    this.unbind("CALLBACK_ERROR", this.callbackErrorHandler);
    this.bind("CALLBACK_ERROR", this.callbackErrorHandler);
    return this.__parent.execute(this, this._commandFor(asked as Asked)) as Outcome<ServiceResponse & Answer>;
  }

  /** Closes a screen that would otherwise go on waiting for the handler that failed. */
  callbackErrorHandler(): void {
    const view = getBlockableScreen();
    if (!view) {
      Facade.logger.warning("Either current view is null or view does not define isApplicationBlocked!");
    } else if (view.isApplicationBlocked()) {
      view.unblockApplication();
      setTimeout(() => view.done());
    }
  }

  /** The command that is sent. Requests of other modules pass the command itself to `execute`. */
  _commandFor(asked: Asked): Command {
    return asked as Command;
  }

  /** Converts a successful response for the caller. The result may be a failure after all. */
  _read(response: ServiceResponse): ServiceResponse {
    return response;
  }

  _executeSuccess(response: ServiceResponse): void {
    this.triggerEvent(new ServiceRequestEvent("REQUEST_COMPLETED", this, response));
  }

  _executeError(response: ServiceResponse): void {
    this.triggerEvent(new ServiceRequestEvent("REQUEST_ERROR", this, response));
  }

  _executeCallbackError(response: ServiceResponse): void {
    this.triggerEvent(new ServiceRequestEvent("CALLBACK_ERROR", this, response));
  }
}

/** A request that needs nothing is sent without an argument. */
type Arguments<Asked> = undefined extends Asked ? [asked?: Asked] : [asked: Asked];

const requests = KLOR.Package("com.tarvonel.client.offline.sal.model.nativeservice");
requests.Class("ServiceRequestEvent", ServiceRequestEvent);
requests.Class("ServiceRequest", ServiceRequest);
