import { BaseObject } from "#lib/api";
import { KLOR } from "#lib/utils";
import { declareEventBus, FeatureEngine } from "#modules/com.tarvonel.client.dpxconsole/src/api";

const ToolspagesEngineEventBus = declareEventBus("com.tarvonel.client.toolspages.impl", "ToolspagesEngineEventBus");

/** The engine of the tools: syncs, conflicts, reset, about. */
export class DeliveryEngineImpl extends FeatureEngine {
  protected override readonly viewName = "TOOLSPAGES.VIEW";
  protected override readonly busClass = ToolspagesEngineEventBus;

  translate(key: string): string {
    return (
      KLOR.getClient().getServiceInstance("com.tarvonel.client.translation")?.getDictionary("TOOLSPAGES").T(key) ?? ""
    );
  }
}

/** For screens of other modules that need data of their own for the tools. */
export class ToolspagesMetaModel extends BaseObject {
  constructor(
    readonly deliveryEngine: DeliveryEngineImpl,
    readonly data?: unknown,
  ) {
    super();
  }

  initialize(): void {}

  destroy(): void {}
}

const engine = KLOR.Package("com.tarvonel.client.toolspages.engine");
engine.Class("DeliveryEngineImpl", DeliveryEngineImpl);
engine.Class("ToolspagesMetaModel", ToolspagesMetaModel);
