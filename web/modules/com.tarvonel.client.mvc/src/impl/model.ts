import type { EventDispatcher, Responds } from "#lib/api";
import { KLOR } from "#lib/utils";
import { AbstractNamedInstance, type InstanceConfiguration } from "#modules/com.tarvonel.client.runtime/src/api";
import type { Operation } from "../api.ts";

interface OperationMapping {
  operationId: string;
  /** The full name of the operation's class. */
  operation: string;
}

/** Turns operation ids into new operations. */
export class Model extends AbstractNamedInstance<OperationMapping> {
  readonly #operations = new Map<string, string>();
  #name = "";

  override initialize(name: string, configurations: readonly InstanceConfiguration<OperationMapping>[]): void {
    this.#name = name;
    for (const { operationId, operation } of configurations.flatMap(({ data }) => data)) {
      this.#operations.set(operationId, operation);
    }
  }

  /** An id that no loaded module serves is a fault that the responder hears of; most do nothing about it. */
  executeOperationAsync(
    request: unknown,
    responder: unknown,
    { operationId }: { operationId: string },
    eventBus: EventDispatcher,
  ): void {
    const logger = KLOR.getLoggingService().getLogger(`MVC-MODEL(${this.#name})`);
    const className = this.#operations.get(operationId);
    if (!className) {
      const message = `No loaded module serves the operation ${operationId}`;
      logger.warning(message);
      (responder as Partial<Responds> | undefined)?.fault?.(new Error(message));
      return;
    }
    try {
      const operation = KLOR.create<Operation>(className);
      operation.setEventBus(eventBus);
      operation.performAsync(request, responder as Responds);
    } catch (error) {
      logger.error(error);
      throw error;
    }
  }
}

KLOR.Package("com.tarvonel.client.mvc.impl").Class("Model", Model);
