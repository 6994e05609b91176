import { KLOR } from "#lib/utils";
import type { Command, RequestType } from "./abstract-client.ts";
import { ServiceRequest } from "./service-request.ts";

/**
 * Makes the class of a request that sends its argument as it is. The defaults replace members that the caller leaves out
 * or empty.
 */
export function plainRequest<Asked = undefined, Answer extends object = object>(
  type: RequestType,
  defaults: object = {},
) {
  return class extends ServiceRequest<Asked, Answer> {
    override _commandFor(asked: Asked): Command {
      const given = Object.entries(asked ?? {}).filter(([name, value]) => value || !(name in defaults));
      return { type, parameters: { ...defaults, ...Object.fromEntries(given) } };
    }
  };
}

/** The type of each class's requests, by class name. */
export type RequestsOf<Classes> = {
  [Name in keyof Classes]: Classes[Name] extends new (...args: never[]) => infer Request ? Request : never;
};

/** Puts the classes on their package, where they are found by name. */
export function declareRequests(classes: Record<string, new (...args: never[]) => object>): void {
  const requests = KLOR.Package("com.tarvonel.client.offline.sal.model.nativeservice");
  for (const [name, requestClass] of Object.entries(classes)) requests.Class(name, requestClass);
}
