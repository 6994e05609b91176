/*
 * Connects events on an engine's bus to the commands that handle them. `initialize` fills the map
 * and binds the events; when one fires, its command gets this controller and the bus before it
 * runs. Commands reach operations through the model, so `setModel` must come before the first
 * command that needs one.
 */
import type { Event, EventDispatcher } from "#lib/api";
import { KLOR } from "#lib/utils";
import { AbstractNamedInstance, type InstanceConfiguration } from "#modules/com.tarvonel.client.runtime/src/api";
import { type Command, type RequestData, responderOf } from "../api.ts";
import type { Model } from "./model.ts";

interface CommandMapping {
  event: string;
  /** The full name of the command's class. */
  command: string;
}

/** Creates a new command for each configured event of an engine's bus. */
export class Controller extends AbstractNamedInstance<CommandMapping, { eventBus: EventDispatcher }> {
  readonly #commands = new Map<string, string>();
  #name = "";
  #eventBus?: EventDispatcher;
  #model?: Model;

  override initialize(
    name: string,
    configurations: readonly InstanceConfiguration<CommandMapping>[],
    params?: { eventBus: EventDispatcher },
  ): void {
    this.#name = name;
    this.#eventBus = params!.eventBus;
    // Later entries win: if two configurations name the same event, the last command replaces the
    // earlier one, and the event is still bound once.
    for (const { event, command } of configurations.flatMap(({ data }) => data)) this.#commands.set(event, command);
    for (const event of this.#commands.keys()) this.#eventBus.bind(event, this.#handleEvent, this);
  }

  setModel(model: Model): void {
    this.#model = model;
  }

  getModel(): Model {
    return this.#model!;
  }

  #handleEvent({ type, data }: Event<RequestData>): void {
    const logger = KLOR.getLoggingService().getLogger(`MVC-CONTROLLER(${this.#name})`);
    const fail = (error: unknown) => {
      logger.error(error);
      responderOf(data?.responder).fault(error); // no operation is going to answer
    };
    try {
      const command = KLOR.create<Command>(this.#commands.get(type!)!);
      command.setController(this);
      command.setEventBus(this.#eventBus!);
      logger.info(`Executing command => ${type}`);
      // A command that isn't `async` returns undefined, hence the `?.`. A promise that rejects
      // later is out of reach of the `catch`, so `fail` is attached here as well.
      command.executeAsync(data?.request as RequestData["request"], data?.responder)?.then(undefined, fail);
    } catch (error) {
      fail(error);
      throw error;
    }
  }
}

KLOR.Package("com.tarvonel.client.mvc.impl").Class("Controller", Controller);
