import type { Event, EventDispatcher } from "#lib/api";
import { syncManager } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import type { DeliveryEngineImpl } from "#modules/com.tarvonel.client.dpxdelivery/src/engine";
import { KLORPanel } from "#modules/com.tarvonel.client.ui.components.modern/src/controls";
import type { PanelOptions } from "#toolkit/toolkit";

export interface RecordSectionOptions extends PanelOptions {
  /** Has the record that the section belongs to. */
  deliveryEngine: DeliveryEngineImpl;
}

/** A section of a record's page that follows what happens elsewhere: to its files, on the server, with the connection. */
export class RecordSection extends KLORPanel<RecordSectionOptions> {
  readonly deliveryEngine!: DeliveryEngineImpl;
  readonly #sources = new Set<EventDispatcher>();

  /** Listens until the section is gone. */
  bind<Data>(source: EventDispatcher | null | undefined, name: string, handler: (event: Event<Data>) => void): void {
    if (!source) return;
    source.bind(name, handler, this);
    this.#sources.add(source);
  }

  /** Tells how the connection stands, and each time that it comes or goes. */
  protected followConnection(tell: (isConnected: boolean) => void): void {
    const manager = syncManager();
    let isTold = false;
    const tellOnce = (isConnected: boolean) => isTold || this.isDestroyed || tell(isConnected);
    this.bind<{ isConnected: boolean }>(manager, "CONNECTIVITY_CHANGED", ({ data }) => {
      isTold = true;
      tell(data!.isConnected);
    });
    manager
      .checkConnectivity()
      .done(() => tellOnce(true))
      .fail(() => tellOnce(false));
  }

  override destroy(): void {
    for (const source of this.#sources) source.unbindContext(this);
    super.destroy();
  }
}
