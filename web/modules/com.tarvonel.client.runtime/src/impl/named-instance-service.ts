import { BaseObject } from "#lib/api";
import type { HandlerOptions } from "#lib/core";
import { KLOR } from "#lib/utils";
import type { AbstractNamedInstance, InstanceConfiguration } from "../api.ts";

declare module "#lib/core" {
  interface Definitions {
    "com.tarvonel.client.runtime.namedinstance": {
      /** The class to create for a name. */
      define?: { name: string; type: string };
      /** The data that the module adds to a name's configuration. */
      configure?: { name: string; data: unknown[] };
    };
  }
  interface Services {
    "com.tarvonel.client.niservice": NamedInstanceService;
  }
}

interface Entry {
  className: string;
  configurations: InstanceConfiguration<unknown>[];
}

/** Creates named instances, each with the data that all modules configure under its name. */
export class NamedInstanceService extends BaseObject {
  readonly #entries = new Map<string, Entry>();

  constructor() {
    super();
    const definitions = KLOR.getClient().getDefinitionsFor("com.tarvonel.client.runtime.namedinstance") ?? [];
    for (const { define } of definitions.map(({ config }) => config)) {
      if (define) this.#entries.set(define.name, { className: define.type, configurations: [] });
    }
    for (const { id, config, module } of definitions) {
      if (!config.configure) continue;
      const entry = this.#entries.get(config.configure.name);
      if (entry) entry.configurations.push({ data: config.configure.data });
      else this.#warnOf(`${module.id} configures <${config.configure.name}> in <${id}>, which no module defines`);
    }
  }

  /** In spite of its name, calls the handler before it returns. Every call creates a new object. */
  createNamedInstanceAsync<T extends AbstractNamedInstance>(
    name: string,
    { handler, context, additionalParams }: HandlerOptions<T> & { additionalParams?: unknown },
  ): void {
    const entry = this.#entries.get(name);
    if (!entry) throw new Error(`No module defines the named instance <${name}>`);
    const instance = KLOR.create<T>(entry.className);
    instance.initialize(name, entry.configurations, additionalParams);
    handler.call(context, instance);
  }

  #warnOf(message: string): void {
    KLOR.getLoggingService().getLogger("NAMEDINSTANCE-SERVICE").warning(message);
  }
}

KLOR.Package("com.tarvonel.client.runtime.impl").Class("NamedInstanceService", NamedInstanceService);
