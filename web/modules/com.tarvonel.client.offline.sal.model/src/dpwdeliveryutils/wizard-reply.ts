import { packageFields } from "#lib/utils";
import type { OfflineRecord } from "../utils.ts";
import type { Wizard, WizardStep } from "./find-wizards.ts";

/** The wizards of a record. Field names include the org's namespace. */
export interface WizardReply {
  DPWs: WizardEntry[];
  RecordId: string;
  /** The record on which the wizards were tested. */
  Record: OfflineRecord;
  /** Documents that can be chosen when a step runs. The device has none to choose from. */
  availableActions?: object[];
}

export interface WizardEntry {
  /** Its `Name__c` is the wizard's name. */
  DPWDef: { Id: string };
  actions: StepEntry[];
}

export interface StepEntry {
  Enabled?: boolean;
  actionDef: StepDefinition;
}

/** Read it with `packageField`. */
export interface StepDefinition {
  Id: string;
}

declare module "#lib/utils" {
  interface PackageFields {
    Action_Type__c: StepType;
    Custom_Action_Type__c: string | undefined;
    Enable_Confirmation_Dialog__c: boolean;
    Mode_Of_Execution__c: string;
    Handover__c: boolean;
    Confirmation_Message__c: string | null;
    Description__c: string;
    Process__r: object;
    /** The server's id of the process. */
    ProcessID__c: string;
    Select_Template_At_Runtime__c: boolean;
  }
}

export type StepType = "DPX" | "OUTPUT_DOCUMENT" | "CHECKLIST" | "OTHERS" | "EXTERNAL";

export function replyOf(wizards: readonly Wizard[]): WizardEntry[] {
  return wizards.map(({ wizard_id, wizard_name, steps }) => ({
    DPWDef: { Id: wizard_id, ...packageFields({ Name__c: wizard_name }) },
    actions: steps.map((step) => ({ Enabled: step.expressionPassed, actionDef: definitionOf(step) })),
  }));
}

function definitionOf(step: WizardStep): StepDefinition {
  return {
    Id: String(step.local_id),
    ...packageFields({
      Action_Type__c: step.action_type,
      Custom_Action_Type__c: step.customActionType,
      Enable_Confirmation_Dialog__c: false,
      Mode_Of_Execution__c: "Interactive",
      Handover__c: false,
      Confirmation_Message__c: null,
      Name__c: step.action_name,
      Description__c: step.action_description,
      Process__r: packageFields({ ProcessID__c: step.process_id }),
    }),
  };
}
