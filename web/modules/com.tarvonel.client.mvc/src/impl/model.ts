import type { EventDispatcher } from "#lib/api";
import { KLOR } from "#lib/utils";
import { AbstractNamedInstance, type InstanceConfiguration } from "#modules/com.tarvonel.client.runtime/src/api";
import { type Ask, type Operation, type RequestName, responderOf, type Waiting } from "../api.ts";

interface OperationMapping {
  operationId: string;
  /** The full name of the operation's class. */
  operation: string;
}

/** Creates the operation that is configured under an id. */
export class Model extends AbstractNamedInstance<OperationMapping> {
  readonly #operations = new Map<string, string>();
  #name = "";

  override initialize(name: string, configurations: readonly InstanceConfiguration<OperationMapping>[]): void {
    this.#name = name;
    for (const { operationId, operation } of configurations.flatMap(({ data }) => data)) {
      this.#operations.set(operationId, operation);
    }
  }

  /** If no loaded module has an operation for the id, the responder's `fault` is called; most responders ignore it. */
  executeOperationAsync<Answer>(
    request: unknown,
    responder: Waiting<Answer> | undefined,
    { operationId }: { operationId: string },
    eventBus: EventDispatcher,
  ): void {
    const logger = KLOR.getLoggingService().getLogger(`MVC-MODEL(${this.#name})`);
    const className = this.#operations.get(operationId);
    if (!className) {
      const message = `No loaded module serves the operation ${operationId}`;
      logger.warning(message);
      responderOf(responder).fault(new Error(message));
      return;
    }
    try {
      const operation = KLOR.create<Operation>(className);
      operation.setEventBus(eventBus);
      operation.performAsync(request as Ask<RequestName>, responder as Waiting);
    } catch (error) {
      logger.error(error);
      throw error;
    }
  }
}

KLOR.Package("com.tarvonel.client.mvc.impl").Class("Model", Model);
