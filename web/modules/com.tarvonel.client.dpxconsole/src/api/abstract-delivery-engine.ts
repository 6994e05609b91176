import { BaseObject } from "#lib/api";
import { KLOR } from "#lib/utils";

export interface Callback {
  handler: (...args: never[]) => void;
  context?: unknown;
}

export interface EngineOptions {
  consoleAppInstance?: object;
  /** The engine's data are there: the views may build themselves. */
  onReady?: Callback;
  requestClose?: Callback;
  [option: string]: unknown;
}

/** The controller of a feature. A console app makes it, prepares it, and runs it with what it was launched with. */
export class AbstractDeliveryEngine extends BaseObject {
  init(): void {}

  destroy(): void {}

  getView(): null {
    return null;
  }

  /** Calls the handler when the engine is prepared. Like `run` it may return a promise, whose failure closes the app. */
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
