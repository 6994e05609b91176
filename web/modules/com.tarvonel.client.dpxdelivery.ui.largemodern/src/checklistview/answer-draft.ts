import type { DeliveryEngineImpl } from "#modules/com.tarvonel.client.dpxdelivery/src/engine";
import {
  ANSWER_INPUT,
  type Answers,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/fields/checklist-answers";
import { Draft } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/draft";
import { currentIdOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";

/** What was answered since the last save. */
export class AnswerDraft {
  /** Whose answers were written down last. */
  #owner?: string;
  readonly #draft = new Draft<Answers>(() => `${ANSWER_INPUT}${currentIdOf(this.#owner)}.${this.engine.processId}`);

  constructor(private readonly engine: DeliveryEngineImpl) {
    this.#owner = this.#findOwner();
  }

  /** The checklist. One that was never saved has no id yet, and goes by the record that it is for. */
  #findOwner(): string | undefined {
    const { savedId, targetId } = this.engine.additionalInfo;
    return savedId ?? targetId ?? this.engine.getSourceRecordId();
  }

  /** Answers nothing when the last save has everything. */
  async read(): Promise<Answers | undefined> {
    return (await this.#draft.read()) ?? undefined;
  }

  write(answers: () => Answers | undefined): void {
    this.#draft.write(() => {
      const given = answers();
      if (given) this.#owner = this.#findOwner();
      return given;
    });
  }

  forget(): void {
    this.#draft.forget();
  }
}
