import { BaseObject } from "#lib/api/object";
import type { Module } from "#lib/core/module";
import { KLOR } from "#lib/utils";

/**
 * The type of a definition's `config`, by the id of its declaration. The module that reads the definitions adds the type here.
 */
export interface Definitions {
  "com.tarvonel.client.extension": {
    /** The name of the extension point. */
    event: string;
    "class-name": string;
  };
}

/** The type of each service, by id. A module that offers a service adds it here. */
// biome-ignore lint/suspicious/noEmptyInterface: other modules add its members
export interface Services {}

/** A service by its id, typed where the id is known. */
export type ServiceOf<Id extends string> = Id extends keyof Services ? Services[Id] : object;

export type ConfigOf<Id extends string> = Id extends keyof Definitions ? Definitions[Id] : Record<string, unknown>;

/** The callback that gets an object. */
export interface HandlerOptions<T> {
  handler: (object: T) => void;
  context?: unknown;
}

/** An interface that one module declares, so that other modules can add definitions to it. */
export class DeclaredInterface extends BaseObject {
  constructor(
    readonly module: Module,
    readonly id: string,
    readonly description?: string,
  ) {
    super();
  }
}

/** Something that a module adds to a declared interface. */
export class InterfaceDefinition<Config = Record<string, unknown>> extends BaseObject {
  constructor(
    readonly module: Module,
    readonly type: string,
    readonly id: string,
    readonly config: Config,
  ) {
    super();
  }

  createInstanceAsync(className: string, { handler, context }: HandlerOptions<object>): void {
    handler.call(context, KLOR.create(className));
  }

  getResourceUrl(path: string): string {
    return this.module.getResourceUrl(path);
  }
}

/** One object for the whole page, created when it is first asked for. */
export class Service<T extends object = object> extends BaseObject {
  #instance?: T;

  constructor(
    readonly module: Module,
    readonly id: string,
    readonly className: string,
  ) {
    super();
  }

  getInstance(): T {
    this.#instance ??= KLOR.create<T>(this.className);
    return this.#instance;
  }

  getInstanceAsync({ handler, context }: HandlerOptions<T>): void {
    handler.call(context, this.getInstance());
  }
}

const core = KLOR.Package("com.tarvonel.client.lib.core");
core.Class("DeclaredInterface", DeclaredInterface);
core.Class("InterfaceDefinition", InterfaceDefinition);
core.Class("Service", Service);
