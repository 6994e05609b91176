import { EventDispatcher } from "#lib/api";
import { KLOR } from "#lib/utils";

/** The console's synchronizer. The console creates one, runs it, and passes on the technician's answers to its dialogs. */
export class AbstractSync<Manager extends object = object> extends EventDispatcher {
  __syncManager?: Manager;

  run(): void {}

  connectionErrorRetry(_syncType?: string): void {}

  connectionErrorCancel(): void {}

  failedErrorRetry(): void {}

  failedErrorContinue(): void {}

  getSyncManager(): Manager | undefined {
    return this.__syncManager;
  }
}

declare module "#lib/core" {
  interface Definitions {
    "com.tarvonel.client.dpxconsole.synchronizer": { impl: { "class-name": string } };
  }
}

KLOR.Package("com.tarvonel.client.dpxconsole.api").Class("AbstractSync", AbstractSync);
