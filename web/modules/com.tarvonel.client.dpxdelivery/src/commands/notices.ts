/** Passes a transaction's messages and states on to its engine, or to the console if no engine is named. */
import { KLOR } from "#lib/utils";
import type { Application } from "#modules/com.tarvonel.client.dpxconsole/src/impl/application";
import type { ApplicationError, StateRequest } from "#modules/com.tarvonel.client.dpxconsole/src/impl/messages";
import { type Ask, Command } from "#modules/com.tarvonel.client.mvc/src/api";
import type { DeliveryEngineImpl } from "../engine/delivery-engine.ts";

/**
 * Decides who receives the notice: the engine if there is one, otherwise the current application's
 * handlers.
 */
interface OfTransaction {
  deliveryEngine?: DeliveryEngineImpl;
}

declare module "#modules/com.tarvonel.client.mvc/src/api" {
  interface Requests {
    "DPXDELIVERY.CHANGE_APP_STATE": { ask: OfTransaction & { state: StateRequest } };
    "DPXDELIVERY.NOTIFY_APP_ERROR": { ask: OfTransaction & ApplicationError };
    "DPXDELIVERY.NOTIFY_QUICK_MESSAGE": { ask: OfTransaction & { message: string; type?: string; duration?: number } };
  }
}

/** Pages also fire this event without a request, to inform their own screens. Then there is nothing to do here. */
export class ChangeApplicationState extends Command<"DPXDELIVERY.CHANGE_APP_STATE"> {
  override executeAsync(ask?: Ask<"DPXDELIVERY.CHANGE_APP_STATE">): void {
    // `console()` is evaluated only without an engine, so a request that names one needs no
    // current application.
    if (ask) (ask.deliveryEngine ?? console().getApplicationStateHandler()).changeApplicationState(ask.state);
  }
}

export class NotifyApplicationError extends Command<"DPXDELIVERY.NOTIFY_APP_ERROR"> {
  /**
   * Takes the engine out of the request, so that the handler receives just the error's own
   * details.
   */
  override executeAsync({ deliveryEngine, ...error }: Ask<"DPXDELIVERY.NOTIFY_APP_ERROR">): void {
    (deliveryEngine ?? console().getApplicationErrorHandler()).notifyApplicationError(error);
  }
}

export class NotifyQuickMessage extends Command<"DPXDELIVERY.NOTIFY_QUICK_MESSAGE"> {
  override executeAsync({ deliveryEngine, ...notice }: Ask<"DPXDELIVERY.NOTIFY_QUICK_MESSAGE">): void {
    const { message, duration, type } = notice;
    // An engine takes the notice as one object, the application's handler takes separate arguments
    // with the duration before the type: `{ message: "Saved", type: "INFO", duration: 3 }` becomes
    // `("Saved", 3, "INFO")`.
    if (deliveryEngine) deliveryEngine.showQuickMessage(notice);
    else console().getApplicationQuickMessageHandler().showQuickMessage(message, duration, type);
  }
}

/**
 * Hides the global `console` throughout this module, so `console.log` won't work here. The
 * application is looked up at each call, and one must be current by then, because `!` checks
 * nothing at run time.
 */
function console(): Application {
  return KLOR.getCurrentApplication<Application>()!;
}

const commands = KLOR.Package("com.tarvonel.client.dpxdelivery.commands");
commands.Class("ChangeApplicationState", ChangeApplicationState);
commands.Class("NotifyApplicationError", NotifyApplicationError);
commands.Class("NotifyQuickMessage", NotifyQuickMessage);
