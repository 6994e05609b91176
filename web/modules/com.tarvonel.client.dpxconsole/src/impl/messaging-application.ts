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
 * What a console tells the technician: that it is busy, that something failed, and messages. For each kind, an engine may set a
 * handler of its own, which others then reach through the getters.
 */
export class MessagingApplication extends AbstractApplication {
  readonly #handlers: StateHandlers = {};

  changeApplicationState(change?: StateRequest): void {
    const state = stateOf(change);
    if (state === "BLOCK") this.showSpinner();
    if (state === "UNBLOCK") this.hideSpinner();
  }

  showSpinner(target?: object): void {
    notifications("showSpinner")?.waitingMessage(target);
  }

  hideSpinner(target?: object): void {
    notifications()?.endWaitingMessage(target);
  }

  showQuickMessage(message: string, duration?: number, type?: string): void {
    notifications("showQuickMessage")?.quickMessage(message, duration, type);
  }

  notifyApplicationError(error?: ApplicationError): void {
    notifications("notifyApplicationError")?.errorMessage(error, translate("IPAD018_TAG007", "Error Message"));
  }

  showMessage(options: MessageOptions): void {
    options.title ??= translate("DPXDELIVERY.DPX002_TAG099", "Information");
    notifications("showMessage")?.showMessage(options);
  }

  checkForMessageId(itemId?: string): boolean {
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
    return this.#handlers.applicationMessageUIHandler ?? this;
  }

  setApplicationQuickMessageHandler(handler: StateHandlers["applicationQuickMessageHandler"]): void {
    this.#handlers.applicationQuickMessageHandler = handler;
  }

  getApplicationQuickMessageHandler(): NonNullable<StateHandlers["applicationQuickMessageHandler"]> {
    return this.#handlers.applicationQuickMessageHandler ?? this;
  }
}
