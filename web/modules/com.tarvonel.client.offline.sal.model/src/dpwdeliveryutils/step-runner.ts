import { BaseObject } from "#lib/api";
import { Answer, Deferred, KLOR, type Outcome } from "#lib/utils";
import { Facade } from "../nativeservice.ts";
import { Attachments } from "../utils/files/attachments.ts";
import { findProcessId } from "../utils/meta-data/processes.ts";
import type { OfflineRecord } from "../utils/records/record.ts";
import { runCustomStep } from "./custom-step.ts";
import { openDocument } from "./document-step.ts";
import { showInExplorer } from "./explorer-step.ts";
import { machinesOf, ownMachines } from "./machines.ts";
import { openChecklists, openTransaction } from "./page-steps.ts";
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
  readonly getTargetFileName = Attachments.getTargetFileName;
  readonly __extractInstalledProductField = ownMachines;
  readonly #logger = KLOR.getLoggingService().getLogger("DPW:Offline:PlatformSpecifics");
  /** Lets pages that a step opens read the technician's data. Phones have no such key. */
  #dataAccessKey = "";

  constructor() {
    super();
    Facade.createGenerateApiKeyRequest()
      .execute()
      .done(({ data }) => {
        this.#dataAccessKey = data;
      });
  }

  /** An empty list means all types. */
  getSupportedActionTypes(): string[] {
    return [];
  }

  /**
   * Steps that open a page are done at once, and tell the technician themselves what goes wrong. The org's own steps end
   * with the server's answer, or fail with an error for `showMessage`.
   */
  performAction(step: TappedStep): Outcome<unknown> {
    this.#logger.info(`Performing ${kindOf(step)} => ${step.getName()}`);
    const running = this.#run(step);
    if (step.actionType === "OTHERS") return Answer.of(running);
    running.catch((reason) => this.#logger.error(reason));
    return new Deferred<unknown>().resolve(undefined).promise();
  }

  /** Tells the callback the id by which pages know the process, or nothing if the device doesn't have it. */
  __getRealProcessId(sfProcessId: string, callback: (process?: { inProcessId: string }) => void): void {
    void findProcessId(sfProcessId).then((inProcessId) => callback(inProcessId ? { inProcessId } : undefined));
  }

  async __getProductsServicedSerials(order: OfflineRecord): Promise<string[]> {
    return machinesOf(order);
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

/** The kind of step, as the log calls it. */
function kindOf({ actionType }: TappedStep): string {
  if (actionType === "OUTPUT_DOCUMENT") return "OUTPUT_DOCUMENT action";
  if (actionType !== "EXTERNAL") return "DPX action";
  return `External DPX action (${KLOR.getClient().getApplicationParameter("InstallBase")})`;
}

KLOR.Package("com.tarvonel.client.offline.sal.model.dpwdeliveryutils").Class("PlatformSpecifics", StepRunner);
