/** Lets other modules' operations send requests to the org and show its messages. */
import { Event, type EventDispatcher, ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";
import { host } from "#modules/com.tarvonel.client.asterwell.offline.model/src/host";
import type { ServiceParameters, ServiceRequest } from "#modules/com.tarvonel.client.sal/src/impl";
import { translatePage } from "#toolkit/core/texts";

/** An operation, whose event bus is told about failures. Without one, the application is told. */
interface Owner {
  getEventBus(): EventDispatcher;
}

interface ServiceQuestion {
  handler(request: ServiceRequest): void;
  context?: unknown;
  options?: Pick<ServiceParameters, "type" | "endPoint">;
}

interface Message {
  message?: string;
  messageType?: string;
  msgDetails?: { message?: string; details?: string };
}

/** The org's answer: the outcome itself, or a `response` that contains it. */
type Status = Message & { success?: boolean | string; response?: Message & { success?: boolean | string } };

type Failure = Event<{ xhr?: { statusText?: string; responseText?: string } }>;

export class OnlineRequests extends ModuleActivator {
  createServiceRequest({ handler, context, options }: ServiceQuestion, owner?: Owner): void {
    const { type = "REST", endPoint = "" } = options ?? {};
    // in the application's window, only the application can reach the org
    const { KLOR: connected } = host() ?? { KLOR };
    connected.getClient().getServiceInstanceAsync("com.tarvonel.client.sal.service.factory", {
      handler: (factory) => {
        const request = factory!.createServiceManager({ type, endPoint, nameSpace: "KLORDEV" }).createService();
        this.registerForSALEvents(request, owner);
        handler.call(context, request);
      },
    });
  }

  /** Tells the screen if the request fails. */
  registerForSALEvents(request: ServiceRequest, owner?: Owner): void {
    if (!owner) log().warn("registerForSALEvents was invoked without operationObj!");
    request.bind("REQUEST_ERROR", ({ data }: Failure) => {
      const { statusText, responseText } = data?.xhr ?? {};
      const reason = statusText && responseText ? `::${statusText}=>${responseText}` : "";
      tellFailure({ message: `Custom Tag ${reason}` }, owner);
    });
  }

  /** Returns whether the org has carried out the request, and has the screen show the org's message. */
  checkResponseStatus(operationName: string, data?: Status, hideQuickMessage = false, owner?: Owner): boolean {
    if (!owner) log().warn("checkResponseStatus was invoked without operationObj!");
    const failed = [data?.response, data].find((status) => String(status?.success) === "false");
    if (failed) {
      const { message = failed.message, details: msgDetail } = failed.msgDetails ?? {};
      tellFailure({ message, msgDetail }, owner);
      log().error(`${operationName} : ${translatePage("TAG035", "Error")} ${message}`);
      return false;
    }
    const { message, messageType: type } = (data?.response?.message ? data.response : data) ?? {};
    if (!hideQuickMessage && typeof message === "string") tell("NOTIFY_QUICK_MESSAGE", { message, type }, owner);
    return true;
  }
}

function tellFailure(reason: object, owner?: Owner): void {
  tell("CHANGE_APP_STATE", { state: "unblock" }, owner);
  tell("NOTIFY_APP_ERROR", reason, owner);
}

function tell(name: string, request: object, owner?: Owner): void {
  const listener = owner?.getEventBus() ?? KLOR.getCurrentApplication();
  listener?.triggerEvent(new Event(`DPXDELIVERY.${name}`, undefined, { request, responder: {} }));
}

function log() {
  return KLOR.getLoggingService().getLogger();
}
