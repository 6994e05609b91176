import { keepCovered } from "#lib/api/failures";
import { KLOR } from "#lib/utils";
import { type Ask, CommandWithResponder, type Waiting } from "#modules/com.tarvonel.client.mvc/src/api";
import type {
  EventContext,
  EventInfo,
  PageLayoutDocument,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import type { DPXDeliveryData } from "#modules/com.tarvonel.client.offline.sal.model/src/impl";
import { DPXTargetRecord } from "#modules/com.tarvonel.client.offline.sal.model/src/targetrecord";
import { withPatience } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/patience";
import type { DeliveryEngineImpl } from "../engine/delivery-engine.ts";

declare module "#modules/com.tarvonel.client.mvc/src/api" {
  interface Requests {
    /** Runs events one after another. Each one sees the changes of those before it. */
    "DPXDELIVERY.INVOKE_EVENTS": {
      ask: {
        events: EventInfo[];
        data: DPXDeliveryData;
        metadata: PageLayoutDocument;
        deliveryEngine?: DeliveryEngineImpl;
        /** The caller has written the editors' values into the records already, and runs the formulas afterwards itself. */
        bypassSave?: boolean;
        additionalInfo?: EventContext | null;
      };
    };
  }
}

export class InvokeEvents extends CommandWithResponder<"DPXDELIVERY.INVOKE_EVENTS"> {
  override async executeAsync(ask: Ask<"DPXDELIVERY.INVOKE_EVENTS">, responder?: Waiting<undefined>): Promise<void> {
    void super.executeAsync(ask, responder);
    const { deliveryEngine, bypassSave } = ask;
    const isOnPage = deliveryEngine && !bypassSave;
    if (!isOnPage) {
      const reason = "either request.bypassSave is true OR deliveryEngine instance is missing";
      KLOR.getLoggingService().getLogger().warning(`Ignoring saveToModel() because ${reason}`);
    }
    await keepCovered(isOnPage ? this.#runOnPage(ask, deliveryEngine) : this.#run(ask));
    this.result();
  }

  /** Runs the events on an open page. Before them, the editors' values go into the records; after them, the formulas run. */
  async #runOnPage(ask: Ask<"DPXDELIVERY.INVOKE_EVENTS">, deliveryEngine: DeliveryEngineImpl): Promise<void> {
    deliveryEngine.saveToModel(false);
    const isOpening = ask.events.every(({ eventType }) => eventType === "On Load");
    if (!isOpening) await deliveryEngine.catchUp();
    const page = isOpening ? undefined : deliveryEngine.getTargetData();
    const before = page && !page.hasUnsavedInput() ? valuesIn(ask) : undefined;
    page?.noteChange(); // a sync must not replace the records while the events work on them
    const values = ask.data.getRawValues();
    await this.#run(ask);
    const rules = deliveryEngine.getPageMetaData()?.rules;
    // otherwise a new price would appear beside the old tax. A failure must not block the page, since the next save tries again
    await rules?.computeAgain(values).catch(() => undefined);
    if (before && before === valuesIn(ask)) page?.noteSaved();
  }

  async #run({ events, data, metadata, additionalInfo }: Ask<"DPXDELIVERY.INVOKE_EVENTS">): Promise<void> {
    const logger = KLOR.getLoggingService().getLogger("DPXDELIVERY-COMMAND-INVOKE_EVENTS");
    for (const event of events) {
      logger.info(() => `Invoking event => ${JSON.stringify(event)}`);
      await withPatience(this.operate("DPXDELIVERY.INVOKE_EVENT", { event, data, metadata, additionalInfo }));
    }
  }
}

/** The records' values as a text, for comparison. Display texts are left out, since an event may change them for no reason. */
function valuesIn({ data, metadata, additionalInfo }: Ask<"DPXDELIVERY.INVOKE_EVENTS">): string {
  const { headerRecord, detailRecords } = new DPXTargetRecord(data, metadata, additionalInfo ?? {}).getRequest();
  return JSON.stringify([headerRecord, detailRecords], (name, value) => (name === "value1" ? undefined : value));
}

KLOR.Package("com.tarvonel.client.dpxdelivery.commands").Class("InvokeEvents", InvokeEvents);
