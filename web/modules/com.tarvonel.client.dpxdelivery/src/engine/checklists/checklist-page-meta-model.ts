import { KLOR } from "#lib/utils";
import type {
  PageLayoutDocument,
  TransactionField,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import type { TransactionRecord } from "#modules/com.tarvonel.client.offline.sal.model/src/impl";
import type { UserInfo } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import type { DeliveryEngineImpl } from "../delivery-engine.ts";
import { type FieldRecord, objectNameIn } from "../layout-fields.ts";
import { DPXPageHeader } from "../page-header.ts";
import { DPXPageMetaModel, pageTitle } from "../page-meta-model.ts";
import { DPXChecklistPageModel } from "./checklist-page-model.ts";
import { answerTo, type Question, questionIn } from "./questions.ts";

/** The page of a checklist, whose questions take the place of an object's fields, or the list of a record's checklists. */
export class DPXChecklistPageMetaModel extends DPXPageMetaModel {
  readonly #questions = new Map<FieldRecord, Question>();

  constructor(layout: PageLayoutDocument, userInfo: UserInfo, deliveryEngine: DeliveryEngineImpl) {
    super(layout, userInfo, deliveryEngine);
    if (deliveryEngine.additionalInfo.specialProcessType === "VIEW") this.isDisplayOnly = true;
  }

  protected override createDataModel(): DPXChecklistPageModel {
    return DPXChecklistPageModel.create(this);
  }

  /** Needs no object describes: the layout says everything about the questions. */
  override async initialize(handler?: () => void, context?: unknown): Promise<void> {
    const { header, processTitle } = this._data.page;
    KLOR.getLoggingService().getLogger("DPXD-PAGE-META-MODEL").info("initializing the meta model...");
    this.title = pageTitle(processTitle);
    if (!header.sections?.length) console.warn("Checklist Page Layout Missing Sections");
    for (const [index, section] of (header.sections ?? []).entries()) {
      section.fields ??= []; // a checklist written by another program may lack the list
      if (section.fields.length === 0) console.warn(`Checklist Page Layout Section '${index}' Missing Questions`);
      for (const field of section.fields) {
        const question = questionIn(field);
        if (question) this.#questions.set(field, question);
      }
    }
    this.objMetadataMap[objectNameIn(header.headerLayout)] = {
      name: "Checklist__c",
      label: "Checklist",
      labelPlural: "Checklists",
      fields: this.getQuestions(),
      recordTypeInfos: [],
      recordTypeMapping: [],
    };
    this._children["header"] = DPXPageHeader.create(header, this);
    this.getHeaderMetaModel().initialize();
    handler?.call(context);
  }

  /** In the order in which the page asks them. */
  getQuestions(): Question[] {
    return [...this.#questions.values()];
  }

  /** The record's field names for the answers. */
  getQuestionNames(): string[] {
    return this.getQuestions().map(({ name }) => name);
  }

  /** The questions' types in lower case, by question name. */
  getQuestionTypes(): Record<string, string> {
    return Object.fromEntries(this.getQuestions().map(({ name, questionType }) => [name, questionType]));
  }

  /** Removes the separate answers from the record: the org stores them all in one text. */
  removeQuestionData(record: TransactionRecord): void {
    for (const name of this.getQuestionNames()) delete record[name];
  }

  override getFieldInfo(objectName: string, field: FieldRecord): TransactionField | undefined {
    return this.#questions.get(field) ?? super.getFieldInfo(objectName, field);
  }

  /** Only the checklist's own object is described. */
  override getObjectLabel(objectName: string): string {
    return this.getObjectInfo(objectName)?.label || "Unknown";
  }

  /** Leaves a read-only checklist as it was answered. Formulas could change it, such as one that uses today's date. */
  override evaluateFieldUpdateRules(): void {
    if (!this.isDisplayOnly) super.evaluateFieldUpdateRules();
  }

  /** The answers by question, as they are stored. */
  getQuestionData(record: TransactionRecord): Record<string, unknown> {
    return Object.fromEntries(
      this.getQuestions().map((question) => [question.name, answerTo(question, record[question.name])]),
    );
  }
}

KLOR.Package("com.tarvonel.client.dpxdelivery.engine").Class("DPXChecklistPageMetaModel", DPXChecklistPageMetaModel);
