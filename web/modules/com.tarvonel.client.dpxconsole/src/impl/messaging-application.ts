/*
 * Passes the console's busy state, errors and messages to the page's notification service, which
 * is looked up at each call, so a page without one shows nothing but doesn't fail. For each kind,
 * a getter returns the handler that was set, or else the application itself, whose own methods fit
 * the same interfaces. Those methods don't consult the handlers: only code that goes through a
 * getter reaches a replacement.
 */
import { AbstractApplication } from "#lib/api";
import { translate } from "#toolkit/core/texts";
import { type ApplicationError, type MessageOptions, notifications, type StateRequest, stateOf } from "./messages.ts";

interface StateHandlers {
  applicationStateHandler?: { changeApplicationState(request: StateRequest): void } | null;
  applicationErrorHandler?: { notifyApplicationError(error?: ApplicationError): void } | null;
  applicationMessageUIHandler?: { showMessage(options: MessageOptions): void } | null;
  applicationQuickMessageHandler?: { showQuickMessage(message: string, duration?: number, type?: string): void } | null;
}

/**
 * The console's ways of telling the technician something: that it is busy, that something failed, and messages. An engine may
 * replace the handler of each; the getters then return that handler to all other code.
 */
export class MessagingApplication extends AbstractApplication {
  /**
   * A handler that is missing or null means the application itself, so setting null undoes a
   * replacement.
   */
  readonly #handlers: StateHandlers = {};

  changeApplicationState(change?: StateRequest): void {
    // The state arrives in upper case, whatever its form: `{ newState: "block" }` gives "BLOCK"
    // and shows the spinner. Any state other than these two changes nothing.
    const state = stateOf(change);
    if (state === "BLOCK") this.showSpinner();
    if (state === "UNBLOCK") this.hideSpinner();
  }

  showSpinner(target?: object): void {
    notifications("showSpinner")?.waitingMessage(target);
  }

  hideSpinner(target?: object): void {
    // No purpose is given, so a missing service isn't logged here, unlike in `showSpinner`.
    notifications()?.endWaitingMessage(target);
  }

  showQuickMessage(message: string, duration?: number, type?: string): void {
    notifications("showQuickMessage")?.quickMessage(message, duration, type);
  }

  notifyApplicationError(error?: ApplicationError): void {
    notifications("notifyApplicationError")?.errorMessage(error, translate("IPAD018_TAG007", "Error Message"));
  }

  showMessage(options: MessageOptions): void {
    // This writes the default into the caller's own object. Only a missing title is replaced; an
    // empty one stays.
    options.title ??= translate("DPXDELIVERY.DPX002_TAG099", "Information");
    notifications("showMessage")?.showMessage(options);
  }

  checkForMessageId(itemId?: string): boolean {
    // Without a service the answer is undefined, which the comparison turns into false.
    return notifications()?.checkForMessageId(itemId) === true;
  }

  setApplicationStateHandler(handler: StateHandlers["applicationStateHandler"]): void {
    this.#handlers.applicationStateHandler = handler;
  }

  getApplicationStateHandler(): NonNullable<StateHandlers["applicationStateHandler"]> {
    return this.#handlers.applicationStateHandler ?? this;
  }

  setApplicationErrorHandler(handler: StateHandlers["applicationErrorHandler"]): void {
    this.#handlers.applicationErrorHandler = handler;
  }

  getApplicationErrorHandler(): NonNullable<StateHandlers["applicationErrorHandler"]> {
    return this.#handlers.applicationErrorHandler ?? this;
  }

  setApplicationMessageUIHandler(handler: StateHandlers["applicationMessageUIHandler"]): void {
    this.#handlers.applicationMessageUIHandler = handler;
  }

  getApplicationMessageUIHandler(): NonNullable<StateHandlers["applicationMessageUIHandler"]> {
    // A replacement that wants the console's own display must call `showMessage` of the
    // application, since this getter would return the replacement again.
    return this.#handlers.applicationMessageUIHandler ?? this;
  }

  setApplicationQuickMessageHandler(handler: StateHandlers["applicationQuickMessageHandler"]): void {
    this.#handlers.applicationQuickMessageHandler = handler;
  }

  getApplicationQuickMessageHandler(): NonNullable<StateHandlers["applicationQuickMessageHandler"]> {
    return this.#handlers.applicationQuickMessageHandler ?? this;
  }
}
