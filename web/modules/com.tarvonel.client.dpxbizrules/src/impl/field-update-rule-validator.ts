import { BaseObject } from "#lib/api";
import { KLOR, unwrapByName } from "#lib/utils";
import type { TransactionRecord } from "#modules/com.tarvonel.client.offline.sal.model/src/impl/page-data";
import { currentIdOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import { DATA, FORMULA_ERROR, FormulaFieldEngine } from "../formulafield/formula-field-engine.ts";
import { asReadAgain, forFormulas, forStorage, isStorable } from "./field-values.ts";
import { type Formula, formulasIn } from "./formula.ts";
import {
  type FieldTypes,
  fixedNameOf,
  type RecordTypeNames,
  type RuleSet,
  type RulesRequest,
  type Verdicts,
} from "./rules.ts";

declare module "#lib/utils" {
  interface Classes {
    "com.tarvonel.client.dpxbizrules.impl.FieldUpdateRuleValidator": typeof FieldUpdateRuleValidator;
  }
}

export interface FormulasRequest extends RulesRequest {
  /** How many the server keeps of a number. */
  decimalsOf?: (objectName: string, field: string) => number | undefined;
  /** Whether a field stays as it is, whatever its formula finds. */
  isKept?: (record: TransactionRecord, field: string) => boolean;
  /**
   * The formulas have filled these records before. Those that would find something else now, though nothing has changed, don't
   * run again: they read the clock, or go on from their own result, as counters do.
   */
  isRepeated?: boolean;
}

export interface ComputedFields extends Verdicts {
  /** The records with their new values in the form that formulas use: `parseResult` makes of them what is stored. */
  response: TransactionRecord;
}

/** The fields that formulas may change: the header's, and under `details` those of the lines, by section. */
export type UpdatableFields = Record<string, unknown> & { details: Record<string, Record<string, true>> };

/** Computes the fields of a transaction that follow from others. */
export class FieldUpdateRuleValidator extends BaseObject {
  #updatableFields: UpdatableFields = { details: {} };
  #types: { fields: FieldTypes; recordTypes: RecordTypeNames } = { fields: {}, recordTypes: {} };

  /**
   * Begins with the lines, whose formulas see their own line and none of the header; the header's see all lines. Where a
   * formula fails, or finds a text for a number or a name for a lookup, its field stays as it is; also, without a warning, where
   * the technician may not see what it reads.
   */
  evaluateFieldUpdateRules(request: FormulasRequest): ComputedFields {
    const { rules, data, fields, pageModel, recordTypeMaps, decimalsOf, isKept, isRepeated } = request;
    this.#updatableFields = { details: {} };
    this.#types = { fields, recordTypes: recordTypeMaps ?? {} };
    const response = this.getRawData(data, pageModel, true);
    const engine = new FormulaFieldEngine();
    engine.initialize({ contextRoots: [DATA] });
    let hasFailed = false;

    const compute = (record: TransactionRecord, formulas: Formula[]): void => {
      const objectName = record.attributes?.type ?? "";
      const types = fields[objectName];
      for (const { field, text } of formulas) {
        if (isKept?.(record, field) || engine.readsHidden(text, fields)) continue;
        const value = engine.resolveFormula(text);
        if (value === record[field]) continue; // a lookup's own name, too
        const type = field === "RecordTypeId" ? undefined : types?.[field]; // which goes by its name
        if ((typeof value === "object" && value) || !isStorable(value, type)) {
          hasFailed = true;
          continue;
        }
        const readAgain = (found: unknown) => asReadAgain(found, type, decimalsOf?.(objectName, field));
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
        compute(line, formulas);
      }
      sections[aliasOf(section)] = section?.isHidden ? undefined : lines;
    }

    const formulas = dueIn(rules["header"]);
    Object.assign(this.#updatableFields, fieldsOf(formulas));
    engine.addContext({ ...sections, [aliasOf(rules["header"])]: response }, DATA);
    compute(response, formulas);
    return { response, errors: [], warnings: hasFailed ? [{ message: FORMULA_ERROR.error }] : [] };
  }

  /** Of the last evaluation. */
  getUpdatableFields(): UpdatableFields {
    return this.#updatableFields;
  }

  /** A page's data with plain values, on demand in the form that formulas use. What belongs to no page is no copy. */
  getRawData(data: TransactionRecord, pageModel?: object | null, convert = false): TransactionRecord {
    if (!pageModel) return data;
    const { fields, recordTypes } = this.#types;
    return copyOf(data, convert ? fields : undefined, recordTypes);
  }

  /** The same for a record alone; its lines stay as they are. */
  getRawValues({ details, ...record }: TransactionRecord, fieldTypes: FieldTypes, convert = false): TransactionRecord {
    const copy = copyOf(record, convert ? fieldTypes : undefined, this.#types.recordTypes);
    return details ? { ...copy, details } : copy;
  }

  /** One record of a result, with its updatable fields as they are stored. */
  parseResult(record: TransactionRecord, updatableFields: object, fieldTypes: FieldTypes): TransactionRecord {
    const types = fieldTypes[record.attributes?.type ?? ""] ?? {};
    const copy = { ...record };
    for (const field of Object.keys(updatableFields)) {
      if (field !== "details" && field in copy) copy[field] = forStorage(copy[field], types[field]);
    }
    return copy;
  }
}

/** A record and its lines with plain values; where the types of the fields are given, in the form that formulas use. */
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
    // sections may overlap: their formulas work on the same line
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

function fieldsOf(formulas: Formula[]): Record<string, true> {
  return Object.fromEntries(formulas.map(({ field }) => [field, true]));
}

/** By which name formulas find the records of a section. */
function aliasOf(rules: RuleSet | undefined): string {
  return (rules?.id ?? "").replace(/[\\\][\-~!@#$%^&*()+=|/{}:"';<>,.? ]/g, "_");
}

KLOR.Package("com.tarvonel.client.dpxbizrules.impl").Class("FieldUpdateRuleValidator", FieldUpdateRuleValidator);
