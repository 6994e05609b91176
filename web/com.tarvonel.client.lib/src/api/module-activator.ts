import { BaseObject } from "#lib/api/object";
import type { Module } from "#lib/core/module";
import type { Logger } from "#lib/services/logging";
import { KLOR } from "#lib/utils";

/**
 * The entry point of a module. The client creates it when the module has loaded, and then calls the three passes: each on all
 * modules before the next one begins. No pass waits for asynchronous work.
 */
export class ModuleActivator extends BaseObject {
  protected _logger?: Logger;
  protected _module?: Module;

  beforeInitialize(): void {}

  initialize(): void {}

  afterInitialize(): void {}

  setModule(module: Module): void {
    this._module = module;
  }

  getModule(): Module {
    return this._module!;
  }

  /** The logger that the module's objects share, if the module keeps one. */
  getLogger(): Logger {
    return this._logger!;
  }

  getResourceUrl(path: string): string {
    return this.getModule().getResourceUrl(path);
  }
}

KLOR.Package("com.tarvonel.client.lib.api").Class("ModuleActivator", ModuleActivator);
