import { type Event, EventDispatcher } from "#lib/api";
import { KLOR } from "#lib/utils";

/** The bus of one engine. It logs every event. */
export abstract class EngineEventBus extends EventDispatcher {
  protected abstract readonly source: string;

  constructor(private readonly deliveryEngine?: object) {
    super();
  }

  getDeliveryEngine(): object | undefined {
    return this.deliveryEngine;
  }

  override triggerEvent(event: Event): void {
    KLOR.getLoggingService().getLogger(this.source).info(`Trigger event : ${event.type}`);
    super.triggerEvent(event);
  }
}

export type EngineEventBusClass = new (deliveryEngine?: object) => EngineEventBus;

/** Declares the class of a feature's buses in its package. Log lines name the class unless another source is given. */
export function declareEventBus(packageName: string, className: string, source = className): EngineEventBusClass {
  class FeatureEventBus extends EngineEventBus {
    protected override readonly source = source;
  }
  KLOR.Package(packageName).Class(className, FeatureEventBus);
  return FeatureEventBus;
}
