import type { DeliveryEngineImpl } from "#modules/com.tarvonel.client.dpxdelivery/src/engine";
import {
  ANSWER_INPUT,
  type Answers,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/fields/checklist-answers";
import { Draft } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/draft";
import { currentIdOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";

/** The answers in a checklist since its last save. */
export class AnswerDraft extends Draft<Answers> {
  /**
   * The owner when the draft was last written. The first save gives the checklist an id, but has to find the draft without it.
   */
  #owner?: string;

  constructor(private readonly engine: DeliveryEngineImpl) {
    super(() => `${ANSWER_INPUT}${currentIdOf(this.#owner)}.${engine.processId}`);
    this.#owner = this.#findOwner();
  }

  /** The checklist's id. One that was never saved has none yet, so its draft belongs to the record that it is for. */
  #findOwner(): string | undefined {
    const { savedId, targetId } = this.engine.additionalInfo;
    return savedId ?? targetId ?? this.engine.getSourceRecordId();
  }

  override writeAtOnce(answers: Answers): void {
    this.#owner = this.#findOwner();
    super.writeAtOnce(answers);
  }
}
