import { BaseObject } from "#lib/api";
import { KLOR, unwrapByName } from "#lib/utils";
import type { TransactionRecord } from "#modules/com.tarvonel.client.offline.sal.model/src/impl/page-data";
import { currentIdOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import { officeMistake } from "#toolkit/core/office-mistakes";
import { translatePageWords } from "#toolkit/core/texts";
import { hasTooManyDigits } from "#toolkit/fields/number-format";
import { DATA, FORMULA_ERROR, FormulaFieldEngine } from "../formulafield/formula-field-engine.ts";
import { asReadAgain, forFormulas, forStorage, isStorable } from "./field-values.ts";
import { type Formula, formulasIn } from "./formula.ts";
import {
  type FieldTypes,
  fixedNameOf,
  type Issue,
  type RecordTypeNames,
  type RuleSet,
  type RulesRequest,
  type Verdicts,
} from "./rules.ts";

export interface FormulasRequest extends RulesRequest {
  /** What technicians call a field, and how many digits the server keeps before and after the point. */
  describeField?: (
    objectName: string,
    field: string,
  ) => { label?: string; digits?: number; decimals?: number } | undefined;
  /** Whether a field keeps its value, whatever its formula gives. */
  isKept?: (record: TransactionRecord, field: string) => boolean;
  /**
   * Whether the formulas have already filled these records. Then a formula that reads the clock, or that counts on from its own
   * result, doesn't change its field again.
   */
  isRepeated?: boolean;
}

export interface ComputedFields extends Verdicts {
  /** The records with their new values, in the form that formulas use. `parseResult` converts them for storage. */
  response: TransactionRecord;
}

/** The fields that formulas fill: the header's, and under `details` those of the lines by section. */
export type UpdatableFields = Record<string, unknown> & { details: Record<string, Record<string, true>> };

/** Computes the fields of a transaction that have formulas. */
export class FieldUpdateRuleValidator extends BaseObject {
  #updatableFields: UpdatableFields = { details: {} };
  #types: { fields: FieldTypes; recordTypes: RecordTypeNames } = { fields: {}, recordTypes: {} };

  /**
   * Computes the lines first. Their formulas see only their own line, while those of the header see all lines. A field stays as
   * it is if its formula fails, or if the result doesn't fit, such as a text for a number. The same applies, without a warning,
   * if the formula reads a hidden field.
   */
  evaluateFieldUpdateRules(request: FormulasRequest): ComputedFields {
    const { rules, data, fields, pageModel, recordTypeMaps, describeField, isKept, isRepeated } = request;
    this.#updatableFields = { details: {} };
    this.#types = { fields, recordTypes: recordTypeMaps ?? {} };
    const response = this.getRawData(data, pageModel, true);
    const engine = FormulaFieldEngine.create();
    engine.initialize({ contextRoots: [DATA] });
    const failed = new Set<string>();

    const compute = (record: TransactionRecord, formulas: Formula[], section?: string): void => {
      const objectName = record.attributes?.type ?? "";
      const types = fields[objectName];
      for (const { field, text } of formulas) {
        if (isKept?.(record, field) || engine.readsHidden(text, fields)) continue;
        const value = engine.resolveFormula(text);
        if (value === record[field]) continue; // even for a reference, which formulas see by its name
        const type = field === "RecordTypeId" ? undefined : types?.[field]; // formulas know record types by name, not by id
        const { label = field, digits, decimals } = describeField?.(objectName, field) ?? {};
        if ((typeof value === "object" && value) || !isStorable(value, type) || hasTooManyDigits(value, digits)) {
          engine.report(text, `The result doesn't fit ${objectName}.${field}`);
          failed.add(section ? `${label} (${section})` : label);
          continue;
        }
        const readAgain = (found: unknown) => asReadAgain(found, type, decimals);
        const before = record[field];
        record[field] = readAgain(value);
        if (isRepeated && readAgain(engine.resolveFormula(text)) !== record[field]) record[field] = before;
      }
    };

    const dueIn = (section?: RuleSet) => formulasIn(section).filter(({ readsClock }) => !isRepeated || !readsClock);
    const sections: Record<string, TransactionRecord[] | undefined> = {};
    for (const [key, { lines }] of Object.entries(response.details ?? {})) {
      const section = Object.values(rules).find((each) => each.key === key);
      const formulas = dueIn(section);
      this.#updatableFields.details[key] = fieldsOf(formulas);
      for (const line of lines) {
        engine.addContext({ [aliasOf(section)]: line }, DATA);
        compute(line, formulas, section?.name);
      }
      sections[aliasOf(section)] = section?.isHidden ? undefined : lines;
    }

    const formulas = dueIn(rules["header"]);
    Object.assign(this.#updatableFields, fieldsOf(formulas));
    engine.addContext({ ...sections, [aliasOf(rules["header"])]: response }, DATA);
    compute(response, formulas);
    return { response, errors: [], warnings: failed.size > 0 ? [warningAbout(failed)] : [] };
  }

  /** The fields that the last evaluation could fill. */
  getUpdatableFields(): UpdatableFields {
    return this.#updatableFields;
  }

  /** Copies a page's data with plain values, or with `convert` in the form for formulas. Returns other data as they are. */
  getRawData(data: TransactionRecord, pageModel?: object | null, convert = false): TransactionRecord {
    if (!pageModel) return data;
    const { fields, recordTypes } = this.#types;
    return copyOf(data, convert ? fields : undefined, recordTypes);
  }

  /** Copies a record in the same way, but leaves its lines as they are. */
  getRawValues({ details, ...record }: TransactionRecord, fieldTypes: FieldTypes, convert = false): TransactionRecord {
    const copy = copyOf(record, convert ? fieldTypes : undefined, this.#types.recordTypes);
    return details ? { ...copy, details } : copy;
  }

  /** Converts the updatable fields of a computed record for storage. */
  parseResult(record: TransactionRecord, updatableFields: object, fieldTypes: FieldTypes): TransactionRecord {
    const types = fieldTypes[record.attributes?.type ?? ""] ?? {};
    const copy = { ...record };
    for (const field of Object.keys(updatableFields)) {
      if (field !== "details" && field in copy) copy[field] = forStorage(copy[field], types[field]);
    }
    return copy;
  }
}

/** Copies a record and its lines with plain values, or if the fields' types are given, in the form for formulas. */
function copyOf(
  record: TransactionRecord,
  fieldTypes: FieldTypes | undefined,
  recordTypes: RecordTypeNames,
): TransactionRecord {
  const objectName = record.attributes?.type ?? "";
  const types = fieldTypes?.[objectName] ?? {};
  const { details, ...values } = record;
  const copy: TransactionRecord = {};
  for (const [field, value] of Object.entries(values)) {
    const plain = unwrapByName(value);
    const isRecordType = field === "RecordTypeId";
    const converted = isRecordType ? fixedNameOf(plain, recordTypes[objectName]) : forFormulas(plain, types[field]);
    copy[field] = fieldTypes ? converted : plain;
  }
  if (details) {
    // a line that appears in several sections is copied only once, so that all formulas work on the same copy
    const copies = new Map<unknown, TransactionRecord>();
    const copyOnce = (line: TransactionRecord) => {
      const key = currentIdOf(line.Id) || line;
      if (!copies.has(key)) copies.set(key, copyOf(line, fieldTypes, recordTypes));
      return copies.get(key)!;
    };
    copy.details = Object.fromEntries(
      Object.entries(details).map(([key, { lines }]) => [key, { lines: lines.map(copyOnce) }]),
    );
  }
  return copy;
}

function warningAbout(fields: ReadonlySet<string>): Issue {
  const details = officeMistake("formulas", [...fields].join(", "));
  return { message: `${translatePageWords(FORMULA_ERROR.error)} ${details}` };
}

function fieldsOf(formulas: Formula[]): Record<string, true> {
  return Object.fromEntries(formulas.map(({ field }) => [field, true]));
}

/** The formulas' name for the records of a section. */
function aliasOf(rules: RuleSet | undefined): string {
  return (rules?.id ?? "").replace(/[\\\][\-~!@#$%^&*()+=|/{}:"';<>,.? ]/g, "_");
}

KLOR.Package("com.tarvonel.client.dpxbizrules.impl").Class("FieldUpdateRuleValidator", FieldUpdateRuleValidator);
