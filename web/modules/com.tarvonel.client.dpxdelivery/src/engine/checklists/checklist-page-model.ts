import { KLOR, packageField } from "#lib/utils";
import type { DPXDeliveryData, TransactionRecord } from "#modules/com.tarvonel.client.offline.sal.model/src/impl";
import { DPXPageModel } from "../page-model.ts";
import type { DPXChecklistPageMetaModel } from "./checklist-page-meta-model.ts";
import { type ChecklistRow, checklistsToShow } from "./checklist-rows.ts";
import { answerTo } from "./questions.ts";

declare module "#lib/utils" {
  interface PackageFields {
    /** The answers by question. */
    ChecklistJSON__c: string | null;
  }
}

/** The record of a checklist, which holds each answer like a field; or the list of a record's checklists. */
export class DPXChecklistPageModel extends DPXPageModel {
  /** The record with the latest answers. */
  #record: TransactionRecord = {};

  constructor(private readonly page: DPXChecklistPageMetaModel) {
    super(page);
  }

  override setData(data?: DPXDeliveryData | null, executeBindings = false): void {
    if (!data) {
      const { recordId = "" } = this.page.getDeliveryEngine();
      console.error(`Missing data to set for record: ${recordId}`);
      return;
    }
    this.#record = data.getRawValues();
    const list = this.#record["LIST_SECTION_FIELD_ID"] as { fieldvalue: { value?: ChecklistRow[] } } | undefined;
    if (list) list.fieldvalue.value = checklistsToShow(list.fieldvalue.value ?? []);
    else this.#readAnswers(this.#record);
    super.setData(data, executeBindings);
  }

  /** A code snippet returns a record with only the object's own fields, so the answers are added to it again. */
  override executeBinding(keepsInput = false): void {
    const record = this.getData()?.getRawValues() ?? {};
    for (const { name } of this.page.getQuestions()) if (!(name in record)) record[name] = this.#record[name];
    this.#record = record;
    super.executeBinding(keepsInput);
  }

  #readAnswers(record: TransactionRecord): void {
    const stored = packageField(record, "ChecklistJSON__c");
    const { targetId } = this.page.getDeliveryEngine().additionalInfo;
    if (!stored && targetId) console.warn(`No checklist data for record: ${targetId}`);
    let answers = KLOR.toObject<unknown>(stored || {});
    if (typeof answers !== "object") {
      const logger = KLOR.getLoggingService().getLogger("DPXDELIVERY-PAGE-MODEL");
      logger.error(`Unable to parse question answers for record: ${record.Id}`);
      answers = {};
    }
    for (const question of this.page.getQuestions()) {
      record[question.name] = answerTo(question, (answers as Record<string, unknown>)[question.name]);
    }
  }
}

KLOR.Package("com.tarvonel.client.dpxdelivery.engine").Class("DPXChecklistPageModel", DPXChecklistPageModel);
