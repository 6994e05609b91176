import { BaseObject } from "#lib/api";
import { KLOR } from "#lib/utils";

export interface Callback {
  handler: (...args: never[]) => void;
  context?: unknown;
}

export interface EngineOptions {
  consoleAppInstance?: object;
  /** Called when the engine has its data, so that the views can be built. */
  onReady?: Callback;
  requestClose?: Callback;
  [option: string]: unknown;
}

/** The controller of a feature. A console app creates it, prepares it, and runs it with the app's launch options. */
export class AbstractDeliveryEngine extends BaseObject {
  init(): void {}

  destroy(): void {}

  getView(): null {
    return null;
  }

  /** Calls the handler when the engine is prepared. Like `run` it may return a promise; if that fails, the app is closed. */
  initAsync(_options: Callback): unknown {
    return undefined;
  }

  run(_options?: EngineOptions): unknown {
    return undefined;
  }

  getInterface(): this {
    return this;
  }
}

KLOR.Package("com.tarvonel.client.dpxconsole.api").Class("AbstractDeliveryEngine", AbstractDeliveryEngine);
