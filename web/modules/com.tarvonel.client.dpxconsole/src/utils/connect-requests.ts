import type { EventDispatcher } from "#lib/api";
import { KLOR } from "#lib/utils";
import type { Controller, Model, View } from "#modules/com.tarvonel.client.mvc/src/impl";
import type { AbstractNamedInstance } from "#modules/com.tarvonel.client.runtime/src/api";

/** Lets requests on a bus find their commands and operations, and answers with the view that makes the bus's screens. */
export async function connectWithView(eventBus: EventDispatcher, viewName: string): Promise<View> {
  await connectRequests(eventBus);
  return named<View>(viewName, { eventBus });
}

/** The same for an engine whose screens are made by somebody else. */
export async function connectRequests(eventBus: EventDispatcher): Promise<void> {
  const controller = await named<Controller>("CONTROLLER", { eventBus });
  controller.setModel(await named<Model>("MODEL"));
}

/** Makes what the modules define and configure under a name. */
export function named<Instance extends AbstractNamedInstance>(
  name: string,
  additionalParams?: object,
): Promise<Instance> {
  const service = KLOR.getClient().getServiceInstance("com.tarvonel.client.niservice")!;
  return new Promise((handler) => service.createNamedInstanceAsync<Instance>(name, { handler, additionalParams }));
}
