/** Finds the wizards of a record and runs their steps: package "com.tarvonel.client.offline.sal.model.dpwdeliveryutils". */
import { BaseObject } from "#lib/api";
import { KLOR } from "#lib/utils";
import { findWizards, type Wizard } from "./dpwdeliveryutils/find-wizards.ts";
import type { OfflineRecord } from "./utils.ts";

export { type StepFailure, StepRunner } from "./dpwdeliveryutils/step-runner.ts";
export type { TappedStep } from "./dpwdeliveryutils/tapped-step.ts";
export type * from "./dpwdeliveryutils/wizard-reply.ts";

export class Utils extends BaseObject {
  static async processWizardRawData(record: OfflineRecord): Promise<Wizard[]> {
    return findWizards(record);
  }
}

KLOR.Package("com.tarvonel.client.offline.sal.model.dpwdeliveryutils").Class("Utils", Utils);
