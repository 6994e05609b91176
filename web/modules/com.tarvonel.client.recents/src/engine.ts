import { KLOR } from "#lib/utils";
import { declareEventBus, SearchTextsEngine } from "#modules/com.tarvonel.client.dpxconsole/src/api";

const RecentsDeliveryEngineEventBus = declareEventBus(
  "com.tarvonel.client.recents.impl",
  "RecentsDeliveryEngineEventBus",
);

/** Exists only to give recent items a console app: their screen reads them itself. */
export class DeliveryEngineImpl extends SearchTextsEngine {
  protected override readonly viewName = "RECENTS.VIEW";
  protected override readonly busClass = RecentsDeliveryEngineEventBus;
}

KLOR.Package("com.tarvonel.client.recents.engine").Class("DeliveryEngineImpl", DeliveryEngineImpl);
