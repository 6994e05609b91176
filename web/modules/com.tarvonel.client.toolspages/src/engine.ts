import { KLOR } from "#lib/utils";
import { declareEventBus, FeatureEngine } from "#modules/com.tarvonel.client.dpxconsole/src/api";

const ToolspagesEngineEventBus = declareEventBus("com.tarvonel.client.toolspages.impl", "ToolspagesEngineEventBus");

/** Answers the tools: syncs, conflicts, reset, about. */
export class DeliveryEngineImpl extends FeatureEngine {
  protected override readonly viewName = "TOOLSPAGES.VIEW";
  protected override readonly busClass = ToolspagesEngineEventBus;

  translate(key: string): string {
    return (
      KLOR.getClient().getServiceInstance("com.tarvonel.client.translation")?.getDictionary("TOOLSPAGES").T(key) ?? ""
    );
  }
}

KLOR.Package("com.tarvonel.client.toolspages.engine").Class("DeliveryEngineImpl", DeliveryEngineImpl);
