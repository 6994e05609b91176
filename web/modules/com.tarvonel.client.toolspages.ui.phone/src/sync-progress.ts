import { SyncProgress as SharedSyncProgress } from "#modules/com.tarvonel.client.toolspages/src/screens";
import { translate } from "#toolkit/core/texts";

/** How far a sync has come, in as few words as a phone has room for. */
export class SyncProgress extends SharedSyncProgress {
  protected override lineOf(currentStep: number, totalSteps: number): string {
    return `${currentStep} / ${totalSteps} ${translate("IPAD022_TAG004", "completed").toLowerCase()}`;
  }
}
