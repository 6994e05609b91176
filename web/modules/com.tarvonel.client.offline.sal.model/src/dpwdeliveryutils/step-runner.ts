import { BaseObject } from "#lib/api";
import { Deferred, KLOR, type Outcome } from "#lib/utils";
import { Facade } from "../nativeservice.ts";
import { answer } from "../utils/answer.ts";
import { runCustomStep } from "./custom-step.ts";
import { openDocument } from "./document-step.ts";
import { showInExplorer } from "./explorer-step.ts";
import { findProcessId, openChecklists, openTransaction } from "./page-steps.ts";
import type { StepFailure } from "./step-failure.ts";
import type { TappedStep } from "./tapped-step.ts";

export type { StepFailure };

declare module "#lib/core" {
  interface Services {
    "com.tarvonel.client.dpw.platformspecifics": StepRunner;
  }
}

/** Runs the steps of wizards. On its package it is called "PlatformSpecifics". */
export class StepRunner extends BaseObject {
  readonly #logger = KLOR.getLoggingService().getLogger("DPW:Offline:PlatformSpecifics");
  /** With it, pages that a step opens may read the technician's data. Phones have none. */
  #dataAccessKey = "";

  constructor() {
    super();
    Facade.createGenerateApiKeyRequest()
      .execute()
      .done(({ data }) => {
        this.#dataAccessKey = data;
      });
  }

  /** All of them. */
  getSupportedActionTypes(): string[] {
    return [];
  }

  /**
   * Steps that open a page tell the technician themselves what goes wrong, and are done at once. Those of the org's own end
   * with the server's answer, or fail with what is to be shown: hand it to `showMessage`.
   */
  performAction(step: TappedStep): Outcome<unknown> {
    this.#logger.info(`Performing ${step.actionType} action => ${step.getName()}`);
    const running = this.#run(step);
    if (step.actionType === "OTHERS") return answer(running);
    running.catch((reason) => this.#logger.error(reason));
    return new Deferred<unknown>().resolve(undefined).promise();
  }

  /** Calls back with the id by which pages know the process, or with nothing when the device doesn't have it. */
  __getRealProcessId(processId: string, callback: (process?: { inProcessId: string }) => void): void {
    void findProcessId(processId).then((inProcessId) => callback(inProcessId ? { inProcessId } : undefined));
  }

  #run(step: TappedStep): Promise<unknown> {
    switch (step.actionType) {
      case "DPX":
        return openTransaction(step);
      case "CHECKLIST":
        return openChecklists(step);
      case "OUTPUT_DOCUMENT":
        return openDocument(step);
      case "EXTERNAL":
        return showInExplorer(step);
      case "OTHERS":
        return runCustomStep(step, () => this.#dataAccessKey);
    }
  }
}

KLOR.Package("com.tarvonel.client.offline.sal.model.dpwdeliveryutils").Class("PlatformSpecifics", StepRunner);
