import type { EventDispatcher } from "#lib/api";
import { Deferred, KLOR, type Outcome } from "#lib/utils";
import type { Controller, Model, View } from "#modules/com.tarvonel.client.mvc/src/impl";
import type { AbstractNamedInstance } from "#modules/com.tarvonel.client.runtime/src/api";

/** Connects the requests on a bus with their commands and operations. The outcome is the view that makes the engine's screens. */
export function connectWithView(eventBus: EventDispatcher, viewName: string): Outcome<View> {
  return connectRequests(eventBus).then(() => named<View>(viewName, { eventBus }));
}

/** The same for an engine whose screens are made elsewhere. */
export function connectRequests(eventBus: EventDispatcher): Outcome<void> {
  return named<Controller>("CONTROLLER", { eventBus }).then((controller) =>
    named<Model>("MODEL").then((model) => controller.setModel(model)),
  );
}

/** Creates a named instance, which the modules define and configure. */
export function named<Instance extends AbstractNamedInstance>(
  name: string,
  additionalParams?: object,
): Outcome<Instance> {
  const made = new Deferred<Instance>();
  const service = KLOR.getClient().getServiceInstance("com.tarvonel.client.niservice")!;
  service.createNamedInstanceAsync<Instance>(name, {
    handler: (instance) => void made.resolve(instance),
    additionalParams,
  });
  return made.promise();
}
