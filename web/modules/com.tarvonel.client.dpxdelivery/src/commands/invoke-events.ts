import { KLOR } from "#lib/utils";
import { type Ask, Command, responderOf, type Waiting } from "#modules/com.tarvonel.client.mvc/src/api";
import type {
  EventContext,
  EventInfo,
  PageLayoutDocument,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import type { DPXDeliveryData } from "#modules/com.tarvonel.client.offline.sal.model/src/impl";
import { DPXTargetRecord } from "#modules/com.tarvonel.client.offline.sal.model/src/targetrecord";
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
        /** The caller sees to the page: its records know already what the editors hold. */
        bypassSave?: boolean;
        additionalInfo: EventContext;
      };
    };
  }
}

export class InvokeEvents extends Command<"DPXDELIVERY.INVOKE_EVENTS"> {
  override async executeAsync(ask: Ask<"DPXDELIVERY.INVOKE_EVENTS">, responder?: Waiting<undefined>): Promise<void> {
    const { deliveryEngine, bypassSave } = ask;
    if (deliveryEngine && !bypassSave) {
      await this.#runOnPage(ask, deliveryEngine);
    } else {
      const reason = "either request.bypassSave is true OR deliveryEngine instance is missing";
      KLOR.getLoggingService().getLogger().warning(`Ignoring saveToModel() because ${reason}`);
      await this.#run(ask);
    }
    responderOf(responder).result(undefined);
  }

  /** Somebody is at work on the page. */
  async #runOnPage(ask: Ask<"DPXDELIVERY.INVOKE_EVENTS">, deliveryEngine: DeliveryEngineImpl): Promise<void> {
    deliveryEngine.saveToModel(false);
    const isOpening = ask.events.every(({ eventType }) => eventType === "On Load");
    if (!isOpening) await deliveryEngine.catchUp();
    const page = isOpening ? undefined : deliveryEngine.getTargetData();
    const before = page && !page.hasUnsavedInput() ? valuesIn(ask) : undefined;
    page?.noteChange(); // a sync must not replace what the events work on
    const values = ask.data.getRawValues();
    await this.#run(ask);
    const rules = deliveryEngine.getPageMetaData()?.rules;
    // else new prices stand beside the old tax; if it fails, a save does it, and the page mustn't stay blocked
    await rules?.computeAgain(values).catch(() => undefined);
    if (before && before === valuesIn(ask)) page?.noteSaved();
  }

  async #run({ events, data, metadata, additionalInfo }: Ask<"DPXDELIVERY.INVOKE_EVENTS">): Promise<void> {
    const logger = KLOR.getLoggingService().getLogger("DPXDELIVERY-COMMAND-INVOKE_EVENTS");
    for (const event of events) {
      logger.info(() => `Invoking event => ${JSON.stringify(event)}`);
      await this.operate("DPXDELIVERY.INVOKE_EVENT", { event, data, metadata, additionalInfo });
    }
  }
}

/** Without the texts that are shown for them: those may change with the first event. */
function valuesIn({ data, metadata, additionalInfo }: Ask<"DPXDELIVERY.INVOKE_EVENTS">): string {
  const { headerRecord, detailRecords } = new DPXTargetRecord(data, metadata, additionalInfo).getRequest();
  return JSON.stringify([headerRecord, detailRecords], (name, value) => (name === "value1" ? undefined : value));
}

KLOR.Package("com.tarvonel.client.dpxdelivery.commands").Class("InvokeEvents", InvokeEvents);
