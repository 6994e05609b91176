import { SyncProgress as SharedSyncProgress } from "#modules/com.tarvonel.client.toolspages/src/screens";
import { translate } from "#toolkit/core/texts";

/** The progress of a sync, in as few words as fit on a phone. */
export class SyncProgress extends SharedSyncProgress {
  protected override __lineOf(currentStep: number, totalSteps: number): string {
    return `${currentStep} / ${totalSteps} ${translate("IPAD022_TAG004", "completed").toLowerCase()}`;
  }
}
