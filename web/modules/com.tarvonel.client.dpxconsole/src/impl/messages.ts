import { KLOR } from "#lib/utils";

/** A question or a notice to the technician. */
export interface MessageOptions {
  type?: "QUESTION" | "WARN" | "ERROR" | "INFO" | "CUSTOM";
  /** Markup: the caller must escape values from records. */
  text?: string;
  title?: string;
  buttons?: unknown[];
  itemId?: string;
  handler?: (buttonId: string) => void;
  /** Also calls the handler, with an empty id, when the back key closes the message. */
  backAnswers?: boolean;
}

export interface ApplicationError {
  message?: string | { message?: string; msgDetail?: string }[];
  msgDetail?: string;
}

/** "block" or "unblock", in any of the forms that callers use. */
export type StateRequest = string | { state?: string; newState?: string };

/** Shows the console's messages: part of the widget library that the page loads. */
export interface Notifications {
  quickMessage(message: string, duration?: number, type?: string): void;
  errorMessage(error?: ApplicationError, title?: string): void;
  showMessage(options?: string | MessageOptions): void;
  checkForMessageId(itemId?: string): boolean;
  waitingMessage(target?: object): void;
  endWaitingMessage(target?: object): void;
}

/** The widget library's notification service. If the page has none, this is logged with the purpose of the call. */
export function notifications(purpose?: string): Notifications | undefined {
  const service = KLOR.getClient().getServiceInstance("com.tarvonel.client.notifications" as string) as
    | Notifications
    | undefined;
  if (!service && purpose) {
    const logger = KLOR.getLoggingService().getLogger("CONSOLE-IMPL");
    logger.error(`${purpose} failed because there is no notification service`);
  }
  return service;
}

export function stateOf(request?: StateRequest): string {
  const state = typeof request === "string" ? request : (request?.state ?? request?.newState);
  return String(state ?? "").toUpperCase();
}
