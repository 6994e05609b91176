import { Event } from "#lib/api";
import { packageField, unwrapByName } from "#lib/utils";
import { unwrap, type WrappedValue, wrap } from "#modules/com.tarvonel.client.data/src/impl";
import { BusinessRuleValidator } from "#modules/com.tarvonel.client.dpxbizrules/src/impl/business-rule-validator";
import {
  FieldUpdateRuleValidator,
  type FormulasRequest,
  type UpdatableFields,
} from "#modules/com.tarvonel.client.dpxbizrules/src/impl/field-update-rule-validator";
import { forFormulas } from "#modules/com.tarvonel.client.dpxbizrules/src/impl/field-values";
import type {
  FieldTypes,
  RuleEntry,
  RuleSet,
  RuleSets,
  Verdicts,
} from "#modules/com.tarvonel.client.dpxbizrules/src/impl/rules";
import type {
  PageDescription,
  PageLayoutDocument,
  TransactionDescribe,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import { computedInLines } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations/page-data/computed-in-lines";
import { isTurnedRound } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations/page-data/event-times";
import { recordToCheck } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations/saving/records-to-save";
import type { DPXDeliveryData, TransactionRecord } from "#modules/com.tarvonel.client.offline.sal.model/src/impl";
import { getIdForTable } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/object-maps";
import { hasRight } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/rights";
import { currentIdOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import { translatePageWords } from "#toolkit/core/texts";
import { decimalsIn } from "../checklists/questions.ts";
import { withRulesAgain } from "../checklists/repeated-questions.ts";
import { objectNameIn } from "../layout-fields.ts";
import type { DPXPageMetaModel } from "../page-meta-model.ts";
import { isSameValue, storedValue } from "../values.ts";
import { noteNames } from "./record-names.ts";

/** The rules of an open page: what its records must not be like, and the formulas that fill some of their fields. */
export class PageRules {
  readonly #formulas: PageFormulas;
  /** By record and field, where a formula has read what it replaced. */
  readonly #replaced = new Map<string, { before: unknown; found: unknown }>();

  constructor(private readonly page: DPXPageMetaModel) {
    this.#formulas = new PageFormulas(page.getRawPageMetaData().page, page.objMetadataMap);
  }

  /** A page whose formulas fail is shown with the values that it has. */
  computeLoadedFields(): void {
    const deliveryEngine = this.page.getDeliveryEngine();
    if (!deliveryEngine.isFieldUpdatesEnabled()) return;
    const result = this.computeFields();
    if (result.errors.length + result.warnings.length === 0) return;
    const original = { request: {}, responder: {} }; // nothing to be asked again once the technician has read it
    const data = { request: { original, deliveryEngine, result, eventType: "onload" }, responder: {} };
    deliveryEngine.getEventBus().triggerEvent(new Event("DPXDELIVERY.FIELD_UPDATE_VALIDATION_ERROR", this.page, data));
  }

  /** Formulas can't wait for the names of what the page refers to. */
  noteNames(data: DPXDeliveryData): Promise<void> {
    return this.#formulas.noteNames(data, this.page.getRawPageMetaData());
  }

  computeFields(isConfirmed?: boolean): Verdicts {
    return this.#formulas.compute(this.page.getDataModel().getData()!, isConfirmed);
  }

  /**
   * Once a line has changed, or a code snippet has run on the page, which was like this `before`: what hangs on the changes
   * follows them, except where the snippet has filled the field itself.
   */
  async computeAgain(before?: TransactionRecord): Promise<void> {
    const data = this.page.getDataModel().getData();
    if (!data || data.getRawValues() === before || !this.page.getDeliveryEngine().isFieldUpdatesEnabled()) return;
    if (this.page.getProcessType() === "CHECKLIST") return; // its answers are one text already
    const layout = this.page.getRawPageMetaData();
    const later = recordsIn(data.getRawValues());
    const earlier = before ? recordsIn(before) : later;
    const deleted = data.getDeletedRecords().map(({ id }) => currentIdOf(id));
    // a line that the snippet has merely left out is still there, and belongs to the sum
    if ([...earlier.keys()].some((key) => !later.has(key) && !deleted.includes(String(key)))) return;

    const formulas = PageFormulas.again(layout.page, this.page.objMetadataMap);
    await formulas.noteNames(data, layout);
    if (this.page.getDataModel().getData() !== data) return; // the technician has left the page meanwhile
    const isKept = (record: TransactionRecord, field: string) => {
      const [was, is] = [earlier, later].map((records) => storedValue(records.get(keyOf(record))?.[field]));
      return !isSameValue(was, is);
    };
    const found = this.#formulas.values ?? {};
    const followed = Object.keys(found).filter((field) => !isKept(data.getRawValues(), field));
    const own = [...later].flatMap(([key, record]) =>
      formulas.typed.map((field) => ({ place: `${key}.${field}`, record, field })),
    );
    if (!before) for (const each of own) this.#putBack(each);
    const start = own.map(({ record, field }) => record[field]);
    formulas.compute(data, true, isKept);
    for (const [at, { place, record, field }] of own.entries()) {
      const [was, is] = [start[at], record[field]].map(storedValue);
      if (!isSameValue(was, is)) this.#replaced.set(place, { before: start[at], found: is });
    }
    for (const field of followed) found[field] = formulas.values?.[field] ?? found[field];
    if (formulas.values) this.page.getDataModel().executeBinding(true);
  }

  /** A price that was mistyped must leave nothing behind once it is right: the formula begins anew with what stood there before. */
  #putBack({ place, record, field }: { place: string; record: TransactionRecord; field: string }): void {
    const replaced = this.#replaced.get(place);
    if (replaced && isSameValue(replaced.found, storedValue(record[field]))) record[field] = replaced.before;
    this.#replaced.delete(place);
  }

  applyResults(...results: Parameters<PageFormulas["write"]>): void {
    this.#formulas.write(...results);
  }

  getComputedValues(): Pick<PageFormulas, "values" | "lines"> {
    return this.#formulas;
  }

  /** The fields that formulas fill. */
  get computedFields(): UpdatableFields {
    return this.#formulas.fields;
  }

  isTypedSince(record: TransactionRecord, field: string): boolean {
    return this.#formulas.isTypedSince(record, field);
  }

  async checkBusinessRules(): Promise<Verdicts> {
    const pageModel = this.page.getDataModel().getData()!;
    const layout = this.page.getRawPageMetaData();
    const rules = ruleSets(layout.page, isBusinessRule);
    await noteNames(pageModel.getRawValues(), layout, fieldsIn(rules));
    const data = recordToCheck(pageModel, layout);
    const verdicts = new BusinessRuleValidator().evaluateBusinessRules({
      rules,
      data,
      fields: this.page.getFieldTypes(),
      pageModel,
      recordTypeMaps: this.page.getRecordTypeMaps(),
      isLocked: (line) => isLocked(line, this.page.objMetadataMap),
    });
    if (verdicts.errors.length === 0 && isTurnedRound(data)) {
      verdicts.errors.push({ message: translatePageWords("End time cannot be before start time.") });
    }
    return verdicts;
  }
}

/** The formulas of a page, which need not be open. */
export class PageFormulas {
  /** What they have found last for the header; nothing where the page has none. */
  values?: Record<string, unknown>;
  /** By field: the ids of the lines that they fill there, whatever has been typed. */
  lines: Record<string, string[]> = {};
  readonly #validator = new FieldUpdateRuleValidator();
  /** By record: what those have left there that merely round or complete what was typed. */
  readonly #completed = new Map<unknown, TransactionRecord>();

  constructor(
    private readonly page: PageDescription,
    private readonly objects: Readonly<Record<string, TransactionDescribe | undefined>>,
    private readonly isRepeated = false,
  ) {}

  /** For records that formulas have filled before. None tells again when something was done, or counts a save twice. */
  static again(page: PageDescription, objects: PageFormulas["objects"]): PageFormulas {
    const readsClock = (rule: object) => /\$(F\.)?(NOW|TODAY)\b/.test(JSON.stringify(rule));
    const businessRules = page.businessRules?.filter((rule) => !readsClock(rule));
    return new PageFormulas({ ...page, businessRules }, objects, true);
  }

  get fields(): UpdatableFields {
    return this.#validator.getUpdatableFields();
  }

  /** Whether somebody has typed something since into a field whose formula keeps it. */
  isTypedSince(record: TransactionRecord, field: string): boolean {
    const found = this.#completed.get(keyOf(record));
    return found !== undefined && field in found && !isSameValue(found[field], storedValue(record[field]));
  }

  noteNames(pageModel: DPXDeliveryData, layout: PageLayoutDocument): Promise<void> {
    return noteNames(pageModel.getRawValues(), layout, fieldsIn(ruleSets(this.page, isFormula)));
  }

  /** Changes nothing if a formula fails, unless the technician has agreed that its field stays as it is. */
  compute(pageModel: DPXDeliveryData, isConfirmed = false, isKept?: FormulasRequest["isKept"]): Verdicts {
    const rules = ruleSets(this.page, isFormula);
    if (Object.values(rules).every((set) => set.rules.length === 0)) return { errors: [], warnings: [] };
    const data = pageModel.getRawValues();
    const fields = fieldTypesOf(this.objects);
    const described = Object.entries(this.objects);
    const recordTypeMaps = Object.fromEntries(described.map(([name, object]) => [name, object?.recordTypeInfos]));
    // else each save would find another value in the record than the server keeps, and send it again
    const decimalsOf = (objectName: string, fieldName: string) => {
      const field = this.objects[objectName]?.fields.find(({ name }) => name === fieldName);
      return field && decimalsIn(field);
    };
    const { isRepeated } = this;
    const request = { rules, data, fields, pageModel, recordTypeMaps, decimalsOf, isKept, isRepeated };
    const { response, errors, warnings } = this.#validator.evaluateFieldUpdateRules(request);
    if (errors.length === 0 && (warnings.length === 0 || isConfirmed)) this.#takeOver(data, response, fields);
    if (warnings.length > 0) this.lines = {}; // what was typed for a formula that has failed is still there
    return { errors, warnings };
  }

  #takeOver(data: TransactionRecord, computed: TransactionRecord, types: FieldTypes): void {
    const { details, ...ofHeader } = this.fields;
    this.write(data, computed, this.fields, types);
    this.values = Object.fromEntries(Object.keys(ofHeader).map((field) => [field, storedValue(data[field])]));
    this.lines = this.#overwritten(computedInLines(data.details, details));
    const typed = this.typed;
    for (const [key, record] of recordsIn(data)) {
      this.#completed.set(key, Object.fromEntries(typed.map((field) => [field, storedValue(record[field])])));
    }
  }

  write(data: TransactionRecord, computed: TransactionRecord, fields: UpdatableFields, types: FieldTypes): void {
    const { details, ...ofHeader } = fields;
    this.#update(data, computed, ofHeader, types);
    const ofLines = computedInLines(data.details, details);
    for (const [key, { lines }] of Object.entries(computed.details ?? {})) {
      for (const [index, line] of data.details![key]!.lines.entries())
        this.#update(line, lines[index]!, ofLines.get(line)!, types);
    }
  }

  /** The fields in which formulas merely round or complete what was typed. */
  get typed(): string[] {
    const formulas = (this.page.businessRules ?? []).flatMap(({ ruleInfo }) => ruleInfo.bizRuleDetails);
    return formulas.filter(readsItself).map((formula) => String(packageField(formula, "Field_Name__c")));
  }

  #overwritten(ofLines: ReadonlyMap<TransactionRecord, object>): Record<string, string[]> {
    const typed = this.typed;
    const lines: Record<string, string[]> = {};
    for (const [{ Id }, fields] of ofLines) {
      if (!Id) continue;
      for (const field of Object.keys(fields).filter((name) => !typed.includes(name))) {
        lines[field] ??= [];
        lines[field].push(currentIdOf(Id));
      }
    }
    return lines;
  }

  /** A save writes what differs from the record as it was read, so a result that is there already must leave it alone. */
  #update(record: TransactionRecord, computed: TransactionRecord, fields: object, types: FieldTypes): void {
    const results = this.#validator.parseResult(computed, fields, types);
    const objectName = record.attributes?.type ?? "";
    if (isLocked(record, this.objects)) return;
    for (const field of Object.keys(fields)) {
      const type = types[objectName]?.[field];
      // once a year an hour comes twice: a time that a formula only hands on would move to the first of them
      if (type === "datetime" && computed[field] === forFormulas(unwrap(record[field]), type)) continue;
      const result = results[field];
      const { fieldvalue } = (record[field] ?? {}) as Partial<WrappedValue>;
      const held = fieldvalue ? [fieldvalue.key, fieldvalue.value, unwrapByName(record[field])] : [record[field]];
      if (held.some((value) => isSameValue(value, result, type))) continue;
      record[field] = fieldvalue ? wrap(field, result) : result;
    }
  }
}

/** The org has it, and takes no changes of it from the technician. */
function isLocked({ Id, attributes }: TransactionRecord, objects: PageFormulas["objects"]): boolean {
  return !hasRight("updateable", Id, objects[attributes?.type ?? ""]);
}

function readsItself(formula: object): boolean {
  return new RegExp(`\\.${packageField(formula, "Field_Name__c")}\\b`).test(packageField(formula, "Formula__c") ?? "");
}

/** The header and its lines, also new ones that don't have an id yet. */
function recordsIn(header: TransactionRecord): Map<unknown, TransactionRecord> {
  const lines = Object.values(header.details ?? {}).flatMap((section) => section.lines);
  return new Map([header, ...lines].map((record) => [keyOf(record), record]));
}

function keyOf({ Id, sourceRecordId }: TransactionRecord): unknown {
  return currentIdOf(Id) || sourceRecordId;
}

/** As rules and formulas take them. */
export function fieldTypesOf(objects: Readonly<Record<string, TransactionDescribe | undefined>>): FieldTypes {
  const described = Object.entries(objects) as [string, TransactionDescribe][];
  return Object.fromEntries(
    described.map(([objectName, { fields }]) => [
      objectName,
      Object.fromEntries(
        fields.map(({ name, dataType, type }) => [name, (dataType === "question" && type) || dataType || (type ?? "")]),
      ),
    ]),
  );
}

/** The rules of one kind, each where it belongs. */
export function ruleSets(page: PageDescription, isOfKind: (rule: RuleEntry) => boolean) {
  const { header, details } = page;
  const sets: RuleSets & Record<"header", RuleSet> = {
    header: { key: "", id: packageField(header.headerLayout, "Page_Layout_ID__c"), rules: [] },
  };
  const hasObjects = Boolean(getIdForTable(objectNameIn(header.headerLayout))); // only a device has
  for (const { dtlLayoutId, DetailLayout } of details) {
    const id = packageField(DetailLayout, "Page_Layout_ID__c")!;
    const isHidden = hasObjects && !getIdForTable(objectNameIn(DetailLayout)); // be it since the page was opened
    sets[id] = { key: dtlLayoutId, id, name: packageField(DetailLayout, "Name__c"), isHidden, rules: [] };
  }
  for (const rule of rulesIn(page, isOfKind)) (sets[rule.aliasName ?? ""] ?? sets.header).rules.push(rule);
  return sets;
}

export function rulesIn(page: PageDescription, isOfKind: (rule: RuleEntry) => boolean): RuleEntry[] {
  return withRulesAgain(page).filter(isOfKind);
}

/** What conditions compare, and every word of a formula. */
function fieldsIn(sets: RuleSets): Set<string> {
  const conditions = Object.values(sets).flatMap(({ rules }) =>
    rules.flatMap(({ ruleInfo }) => ruleInfo.bizRuleDetails),
  );
  const names = conditions.flatMap((each) => [
    packageField(each, "Field_Name__c"),
    packageField(each, "Operand__c"),
    ...(packageField(each, "Formula__c")?.match(/\w+/g) ?? []),
  ]);
  return new Set(names.map(String));
}

/** A rule may be of both kinds. */
export function isBusinessRule(rule: RuleEntry): boolean {
  return !hasFormulaType(rule) || firstStepOf(rule) === "Business_Rule";
}

export function isFormula(rule: RuleEntry): boolean {
  return hasFormulaType(rule) || firstStepOf(rule) === "Field_Update_Rule";
}

function hasFormulaType({ ruleInfo }: RuleEntry): boolean {
  return packageField(ruleInfo.bizRule, "Rule_Type__c") === "Field Update Rule";
}

function firstStepOf({ ruleInfo }: RuleEntry): string | null | undefined {
  return packageField(ruleInfo.bizRuleDetails[0], "Expression_Type__c");
}
