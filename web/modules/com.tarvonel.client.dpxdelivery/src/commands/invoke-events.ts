import { KLOR } from "#lib/utils";
import { type Ask, Command, responderOf, type Waiting } from "#modules/com.tarvonel.client.mvc/src/api";
import type {
  EventContext,
  EventInfo,
  PageLayoutDocument,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import type { DPXDeliveryData } from "#modules/com.tarvonel.client.offline.sal.model/src/impl";
import type { DeliveryEngineImpl } from "../engine/delivery-engine.ts";

declare module "#modules/com.tarvonel.client.mvc/src/api" {
  interface Requests {
    /** Runs events one after another. Each finds what the ones before it have changed. */
    "DPXDELIVERY.INVOKE_EVENTS": {
      ask: {
        events: EventInfo[];
        data: DPXDeliveryData;
        metadata: PageLayoutDocument;
        deliveryEngine?: DeliveryEngineImpl;
        /** The records know already what the editors hold. */
        bypassSave?: boolean;
        additionalInfo: EventContext;
      };
    };
  }
}

export class InvokeEvents extends Command<"DPXDELIVERY.INVOKE_EVENTS"> {
  override async executeAsync(ask: Ask<"DPXDELIVERY.INVOKE_EVENTS">, responder?: Waiting<undefined>): Promise<void> {
    const { events, data, metadata, deliveryEngine, bypassSave, additionalInfo } = ask;
    if (!bypassSave) deliveryEngine?.saveToModel(false);
    if (events.some(({ eventType }) => eventType !== "On Load")) deliveryEngine?.getTargetData()?.noteChange();
    for (const event of events) {
      await this.operate("DPXDELIVERY.INVOKE_EVENT", { event, data, metadata, additionalInfo });
    }
    responderOf(responder).result(undefined);
  }
}

KLOR.Package("com.tarvonel.client.dpxdelivery.commands").Class("InvokeEvents", InvokeEvents);
