import type { DeliveryEngineImpl } from "#modules/com.tarvonel.client.dpxdelivery/src/engine";
import { Cache } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/cache";
import { currentIdOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";

type Answers = Record<string, unknown>;

interface Draft {
  /** Never saved so far. What was begun anew must not get the answers of one that is finished. */
  isNew: boolean;
  answers: Answers;
}

/** Typing pauses for so long before it is written down. */
const PAUSE = 300;

/** What was answered since the last save. It is still there when the device goes off. */
export class AnswerDraft {
  #waiting?: ReturnType<typeof setTimeout>;

  constructor(private readonly engine: DeliveryEngineImpl) {}

  get #key(): string {
    return `CHECKLIST_ANSWERS.${currentIdOf(this.engine.getSourceRecordId())}.${this.engine.processId}`;
  }

  get #isNew(): boolean {
    const { savedId, targetId } = this.engine.additionalInfo;
    return !(savedId ?? targetId);
  }

  /** Answers nothing when the last save has everything. */
  async read(): Promise<Answers | undefined> {
    const draft = await Cache.readObjectFromDBCache<Draft>(this.#key);
    return draft?.isNew === this.#isNew ? draft.answers : undefined;
  }

  write(answers: () => Answers | undefined): void {
    clearTimeout(this.#waiting);
    this.#waiting = setTimeout(() => {
      const given = answers();
      if (given) void Cache.writeObjectToDBCache(this.#key, { isNew: this.#isNew, answers: given } satisfies Draft);
    }, PAUSE);
  }

  forget(): void {
    clearTimeout(this.#waiting);
    void Cache.deleteFromDBCache(this.#key);
  }
}
