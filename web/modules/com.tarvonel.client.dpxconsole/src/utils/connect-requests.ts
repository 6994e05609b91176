import type { EventDispatcher } from "#lib/api";
import { KLOR } from "#lib/utils";
import type { Controller, Model, View } from "#modules/com.tarvonel.client.mvc/src/impl";
import type { AbstractNamedInstance } from "#modules/com.tarvonel.client.runtime/src/api";

/** Connects the requests on a bus with their commands and operations. Returns the view that makes the engine's screens. */
export async function connectWithView(eventBus: EventDispatcher, viewName: string): Promise<View> {
  await connectRequests(eventBus);
  return named<View>(viewName, { eventBus });
}

/** The same for an engine whose screens are made elsewhere. */
export async function connectRequests(eventBus: EventDispatcher): Promise<void> {
  const controller = await named<Controller>("CONTROLLER", { eventBus });
  controller.setModel(await named<Model>("MODEL"));
}

/** Creates a named instance, which the modules define and configure. */
export function named<Instance extends AbstractNamedInstance>(
  name: string,
  additionalParams?: object,
): Promise<Instance> {
  const service = KLOR.getClient().getServiceInstance("com.tarvonel.client.niservice")!;
  return new Promise((handler) => service.createNamedInstanceAsync<Instance>(name, { handler, additionalParams }));
}
