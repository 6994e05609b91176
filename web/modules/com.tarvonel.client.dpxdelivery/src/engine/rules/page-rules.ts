import { Event } from "#lib/api";
import { BusinessRuleValidator } from "#modules/com.tarvonel.client.dpxbizrules/src/impl/business-rule-validator";
import type { UpdatableFields } from "#modules/com.tarvonel.client.dpxbizrules/src/impl/field-update-rule-validator";
import type { Verdicts } from "#modules/com.tarvonel.client.dpxbizrules/src/impl/rules";
import { isTurnedRound } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations/page-data/event-times";
import { recordToCheck } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations/saving/records-to-save";
import type { DPXDeliveryData, TransactionRecord } from "#modules/com.tarvonel.client.offline.sal.model/src/impl";
import { currentIdOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import { translatePageWords } from "#toolkit/core/texts";
import type { EditedLine } from "../lines/edited-line.ts";
import type { DPXPageMetaModel } from "../page-meta-model.ts";
import { pick } from "../unsaved-input.ts";
import { isSameValue, storedValue } from "../values.ts";
import { CompletedFields, keyOf, recordsIn } from "./completed-fields.ts";
import { type Computed, completedFields, computeFields, isLocked } from "./compute-fields.ts";
import { noteNames } from "./record-names.ts";
import { fieldsIn } from "./rule-sets.ts";

/** The rules of an open page: the formulas that fill some of its fields, and the checks on its records. */
export class PageRules {
  /** The results of the formulas when the page was last loaded or saved. */
  #computed?: Computed;
  readonly #completed: CompletedFields;

  constructor(private readonly page: DPXPageMetaModel) {
    this.#completed = new CompletedFields(completedFields(page.getFieldUpdateRulesHash()));
  }

  /** The fields that formulas fill. */
  get computedFields(): UpdatableFields {
    return this.#computed?.fields ?? { details: {} };
  }

  /** The formulas' latest results; missing if the page has no formulas. */
  get computed(): Computed | undefined {
    return this.#computed;
  }

  /** Has to run before the formulas: they refer to other records by name, and the page may show another field of these. */
  noteNames(data: Pick<DPXDeliveryData, "getRawValues">): Promise<void> {
    const layout = this.page.getRawPageMetaData();
    return noteNames(data.getRawValues(), layout, fieldsIn(this.page.getFieldUpdateRulesHash()));
  }

  /** Runs the formulas on the page's records. */
  compute(reason: "load" | "save" | "confirmed save"): Verdicts {
    const data = this.page.getDataModel().getData()!;
    if (reason === "load") this.#completed.start(data.getRawValues());
    const typed = this.#completed.typedIn(data.getRawValues());
    const { errors, warnings, computed } = computeFields(this.page, data, reason);
    if (computed) {
      this.#computed = computed;
      this.#completed.noteRun(data.getRawValues(), typed);
    }
    return { errors, warnings };
  }

  /** For a page that was just saved: what was typed until now is no longer unsaved. */
  noteSaved(data: DPXDeliveryData): void {
    this.#completed.noteRun(data.getRawValues());
  }

  /** Whether something was typed, after the formulas ran, into a field whose formula only rounds or completes it. */
  isTypedSince(record: TransactionRecord, field: string): boolean {
    return this.#completed.isTypedSince(record, field);
  }

  /** Runs the formulas on records that were just loaded. If one fails, the page shows the records unchanged, with a warning. */
  computeOnLoad(): void {
    const deliveryEngine = this.page.getDeliveryEngine();
    if (!deliveryEngine.isFieldUpdatesEnabled()) return;
    const result = this.compute("load");
    if (result.errors.length + result.warnings.length === 0) return;
    const original = { request: {}, responder: {} }; // no save waits for an answer
    const data = { request: { original, deliveryEngine, result, eventType: "onload" }, responder: {} };
    deliveryEngine.getEventBus().triggerEvent(new Event("DPXDELIVERY.FIELD_UPDATE_VALIDATION_ERROR", this.page, data));
  }

  /**
   * Runs the formulas again when a line has changed, or when a code snippet has changed the page, whose header was `before`.
   * Fields that the snippet has changed itself keep their values.
   */
  async computeAgain(before?: TransactionRecord): Promise<void> {
    const model = this.page.getDataModel();
    const data = model.getData();
    if (!data || data.getRawValues() === before || !this.page.getDeliveryEngine().isFieldUpdatesEnabled()) return;
    if (this.page.getProcessType() === "CHECKLIST") return; // its answers are already in one text, which formulas can't read
    const later = recordsIn(data.getRawValues());
    const earlier = before ? recordsIn(before) : later;
    const deleted = data.getDeletedRecords().map(({ id }) => currentIdOf(id));
    // the snippet may have left out lines that still exist, and a total without them would be wrong
    if ([...earlier.keys()].some((key) => !later.has(key) && !deleted.includes(String(key)))) return;

    await this.noteNames(data);
    if (model.getData() !== data) return; // the technician has left the page meanwhile
    const isKept = (record: TransactionRecord, field: string) => {
      const [was, is] = [earlier, later].map((records) => storedValue(records.get(keyOf(record))?.[field]));
      return !isSameValue(was, is);
    };
    const found = this.#computed?.values ?? {};
    const followed = Object.keys(found).filter((field) => !isKept(data.getRawValues(), field));
    const isPutBack = !before && this.#completed.putBack(data.getRawValues());
    const { computed } = this.#completed.watch(data.getRawValues(), () =>
      computeFields(this.page, data, "change", isKept),
    );
    for (const field of followed) found[field] = computed?.values[field] ?? found[field];
    if (computed?.hasChanged || isPutBack) model.executeBinding(true);
  }

  /** What the formulas make of the line that is being edited, by field. The page itself stays as it is. */
  async computeLine(edited: EditedLine): Promise<TransactionRecord> {
    if (!this.page.getDeliveryEngine().isFieldUpdatesEnabled()) return {};
    const { values } = edited;
    const line = { ...values, ...this.#completed.originalsOf(values) };
    const { details = {} } = this.page.getDataModel().getData()?.getRawValues() ?? {};
    const sections = Object.entries(details).filter(([alias, { lines }]) =>
      lines.some((each) => edited.isLine(each, alias)),
    );
    const header = { details: Object.fromEntries(sections.map(([alias]) => [alias, { lines: [line] }])) };
    const data = { getRawValues: () => header };
    await this.noteNames(data);
    const isHeader = (record: TransactionRecord) => "details" in record; // its formulas need all lines
    const { computed } = computeFields(this.page, data, "change", isHeader);
    const fields = Object.values(computed?.fields.details ?? {}).flatMap(Object.keys);
    return pick(line, fields);
  }

  async checkBusinessRules(): Promise<Verdicts> {
    const pageModel = this.page.getDataModel().getData()!;
    const layout = this.page.getRawPageMetaData();
    const rules = this.page.getBusinessRulesHash();
    await noteNames(pageModel.getRawValues(), layout, fieldsIn(rules));
    const data = recordToCheck(pageModel, layout);
    const validator = BusinessRuleValidator.create();
    const { errors, warnings } = validator.evaluateBusinessRules({
      rules,
      data,
      fields: this.page.getFieldTypes(),
      pageModel,
      recordTypeMaps: this.page.getRecordTypeMaps(),
      isLocked: (line) => isLocked(line, this.page.objMetadataMap),
    });
    const verdicts = { errors: errors ?? [], warnings: warnings ?? [] }; // another module's rules may find none
    if (verdicts.errors.length === 0 && isTurnedRound(data)) {
      verdicts.errors.push({ message: translatePageWords("End time cannot be before start time.") });
    }
    return verdicts;
  }
}
