import type { DataRecord } from "#modules/com.tarvonel.client.data/src/impl";
import type { DeliveryEngineImpl } from "#modules/com.tarvonel.client.dpxdelivery/src/engine";
import type { TransactionRecord } from "#modules/com.tarvonel.client.offline.sal.model/src/impl";
import {
  ANSWER_INPUT,
  type Answers,
  answersField,
  answersIn,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/fields/checklist-answers";
import type { RecordData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/writing/column-values";
import type { StoredRow } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/writing/compare-rows";
import { Draft } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/draft";
import { knownRow, rememberRow } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/records/row-as-read";
import type { FieldValues } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import { currentIdOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";

/** The answers that the technician has replaced, and the date of the version that held them. */
interface Replaced {
  answers: Answers;
  LastModifiedDate: unknown;
}

/** The unsaved answers, by question. The first ones in a new checklist have replaced nothing. */
export type AnswerInput = Answers & { before?: Replaced };

export function replacedBy(changed: Answers, known: FieldValues): Replaced {
  const before = answersIn(known[answersField()]);
  const answers = Object.fromEntries(Object.keys(changed).map((question) => [question, before[question] ?? ""]));
  return { answers, LastModifiedDate: known["LastModifiedDate"] };
}

/** Restores what the technician had seen, from which a save can tell what others have answered since. */
export function rememberReplaced(checklist: TransactionRecord, { answers, LastModifiedDate }: Replaced): void {
  const row = knownRow(checklist as RecordData);
  if (!row) return;
  const field = answersField();
  const seen = { LastModifiedDate, [field]: JSON.stringify({ ...answersIn(row[field]), ...answers }) };
  rememberRow(checklist as DataRecord, { ...row, ...seen } as StoredRow);
}

/** The answers in a checklist since its last save. */
export class AnswerDraft extends Draft<AnswerInput> {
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

  override writeAtOnce(answers: AnswerInput): void {
    this.#owner = this.#findOwner();
    super.writeAtOnce(answers);
  }
}
