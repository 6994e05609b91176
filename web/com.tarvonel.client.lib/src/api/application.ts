import { EventDispatcher } from "#lib/api/event";
import { KLOR } from "#lib/utils";

export interface BeforeRunOptions {
  handler: () => void;
  context?: unknown;
}

/** The application that a page runs once the framework is ready. */
export class AbstractApplication extends EventDispatcher {
  /** The running application. */
  static currentApp?: AbstractApplication;

  /** Prepares the application and calls the handler when it can run. */
  beforeRun({ handler, context }: BeforeRunOptions): void {
    handler.call(context);
  }

  run(): void {}
}

declare module "#lib/utils/klor" {
  interface Klor {
    /** The running application. */
    getCurrentApplication<T extends AbstractApplication = AbstractApplication>(): T | undefined;
  }
}

KLOR.getCurrentApplication = <T extends AbstractApplication>() => AbstractApplication.currentApp as T | undefined;
KLOR.Package("com.tarvonel.client.lib.api").Class("AbstractApplication", AbstractApplication);
