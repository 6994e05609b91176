import type { DeliveryEngineImpl } from "#modules/com.tarvonel.client.dpxdelivery/src/engine";
import { Draft } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/draft";
import { currentIdOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";

type Answers = Record<string, unknown>;

interface Content {
  /** Never saved so far. What was begun anew must not get the answers of one that is finished. */
  isNew: boolean;
  answers: Answers;
}

/** What was answered since the last save. */
export class AnswerDraft {
  readonly #draft = new Draft<Content>(
    () => `CHECKLIST_ANSWERS.${currentIdOf(this.engine.getSourceRecordId())}.${this.engine.processId}`,
  );

  constructor(private readonly engine: DeliveryEngineImpl) {}

  get #isNew(): boolean {
    const { savedId, targetId } = this.engine.additionalInfo;
    return !(savedId ?? targetId);
  }

  /** Answers nothing when the last save has everything. */
  async read(): Promise<Answers | undefined> {
    const content = await this.#draft.read();
    return content?.isNew === this.#isNew ? content.answers : undefined;
  }

  write(answers: () => Answers | undefined): void {
    this.#draft.write(() => {
      const given = answers();
      return given && { isNew: this.#isNew, answers: given };
    });
  }

  forget(): void {
    this.#draft.forget();
  }
}
