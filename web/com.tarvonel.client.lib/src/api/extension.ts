import { BaseObject } from "#lib/api/object";
import type { InterfaceDefinition } from "#lib/core/registries";
import { KLOR } from "#lib/utils";
import { Deferred, type Outcome } from "#lib/utils/deferred";

export interface ExtensionParameters {
  /** Runs only this class, whether or not a definition names it. */
  extensionClassName?: string;
  [parameter: string]: unknown;
}

/** Work that a module adds to a named extension point. */
export class AbstractExtension extends BaseObject {
  /** Returns a deferred that resolves when the work is done. */
  perform(_caller: unknown, _params?: ExtensionParameters): PromiseLike<unknown> | undefined {
    return undefined;
  }
}

/** Runs all extensions of one extension point at the same time. */
export class ExtensionRunner extends BaseObject {
  constructor(
    private readonly __caller: unknown,
    private readonly __extensionName: string,
  ) {
    super();
  }

  static run(caller: unknown, extensionName: string, params?: ExtensionParameters): Outcome {
    return new ExtensionRunner(caller, extensionName).perform(params);
  }

  perform(params?: ExtensionParameters): Outcome {
    const client = KLOR.getClient();
    if (!client.getDeclaration("com.tarvonel.client.extension")) return new Deferred().resolve().promise();

    const name = this.__extensionName;
    const logger = KLOR.getLoggingService().getLogger("EXTENSION-RUNNER");
    const definitions = client.getDefinitionsFor("com.tarvonel.client.extension") ?? [];
    const matching = definitions.filter(({ config }) => config["event"] === name);
    logger.info(`Running ${name} with ${matching.length} extensions`);
    if (matching.length === 0) return new Deferred().resolve().promise();

    const classNames = params?.extensionClassName ? [params.extensionClassName] : matching.map(classNameOf);
    const answers = classNames.flatMap((className) => this.#start(className, params));
    return (
      KLOR.when(answers)
        // report a failure only when the other extensions have ended, too
        .then(undefined, () => Deferred.of(Promise.allSettled(answers)).then(() => KLOR.when(answers)))
        .done(() => logger.info(`Running ${name} completed`))
        .fail(() => logger.error(`Running ${name} failed`))
    );
  }

  /** Starts the extension and returns its work, to be waited for. If it fails at once, nothing is waited for. */
  #start(className: string, params?: ExtensionParameters): unknown[] {
    let extension: AbstractExtension;
    try {
      extension = KLOR.create(className);
    } catch (error) {
      return [new Deferred().reject(error)]; // the module lacks the class that its manifest names; the others still run
    }
    try {
      return [extension.perform(this.__caller, params)];
    } catch {
      return [];
    }
  }
}

function classNameOf({ config }: InterfaceDefinition): string {
  return String(config["class-name"]);
}

const api = KLOR.Package("com.tarvonel.client.lib.api");
api.Class("AbstractExtension", AbstractExtension);
api.Class("ExtensionRunner", ExtensionRunner);
