import { packageField } from "#lib/utils";
import type { OfflineRecord } from "../utils.ts";
import type { StepEntry, StepType } from "./wizard-reply.ts";

/** The entry of a menu that the technician has chosen, with the record for which it was shown. */
export interface TappedStep {
  readonly actionType: StepType;
  getName(): string;
  getData(): StepEntry;
  getRoot(): {
    recordId: string;
    record?: OfflineRecord | null;
    /** The documents' processes from which the technician can choose when the step runs. */
    availableActions?: object[];
    getDeliveryEngine?(): { translate(tag: string): string };
  };
}

/** The server's id of the process that the step runs. */
export function sfProcessIdOf(step: TappedStep): string {
  return packageField(packageField(step.getData().actionDef, "Process__r"), "ProcessID__c") ?? "";
}
