import type { Event, EventDispatcher } from "#lib/api";
import type { DeliveryEngineImpl } from "#modules/com.tarvonel.client.dpxdelivery/src/engine";
import { KLORPanel } from "#modules/com.tarvonel.client.ui.components.modern/src/controls";
import type { PanelOptions } from "#toolkit/toolkit";

export interface RecordSectionOptions extends PanelOptions {
  /** The engine with the section's record. */
  deliveryEngine: DeliveryEngineImpl;
}

/** A section of a record's page that listens to events from outside the page, such as those about files or the connection. */
export class RecordSection extends KLORPanel<RecordSectionOptions> {
  readonly deliveryEngine!: DeliveryEngineImpl;
  readonly #sources = new Set<EventDispatcher>();

  getDeliveryEngine(): DeliveryEngineImpl {
    return this.deliveryEngine;
  }

  /** Listens until the section is gone. */
  bind<Data>(source: EventDispatcher | null | undefined, name: string, handler: (event: Event<Data>) => void): void {
    if (!source) return;
    source.bind(name, handler, this);
    this.#sources.add(source);
  }

  override destroy(): void {
    for (const source of this.#sources) source.unbindContext(this);
    super.destroy();
  }
}
