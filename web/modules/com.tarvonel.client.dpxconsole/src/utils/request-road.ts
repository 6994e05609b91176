import type { EventDispatcher } from "#lib/api";
import { KLOR } from "#lib/utils";
import type { Controller, Model, View } from "#modules/com.tarvonel.client.mvc/src/impl";
import type { AbstractNamedInstance } from "#modules/com.tarvonel.client.runtime/src/api";

/** Lets requests on a bus find their commands and operations, and answers with the view that makes the bus's screens. */
export async function openRequestRoad(eventBus: EventDispatcher, viewName: string): Promise<View> {
  const controller = await named<Controller>("CONTROLLER", { eventBus });
  controller.setModel(await named<Model>("MODEL"));
  return named<View>(viewName, { eventBus });
}

function named<Instance extends AbstractNamedInstance>(name: string, additionalParams?: object): Promise<Instance> {
  const service = KLOR.getClient().getServiceInstance("com.tarvonel.client.niservice")!;
  return new Promise((handler) => service.createNamedInstanceAsync<Instance>(name, { handler, additionalParams }));
}
