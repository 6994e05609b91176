import { unwrapByName } from "#lib/utils";
import { unwrap, type WrappedValue, wrap } from "#modules/com.tarvonel.client.data/src/impl";
import {
  FieldUpdateRuleValidator,
  type FormulasRequest,
  type UpdatableFields,
} from "#modules/com.tarvonel.client.dpxbizrules/src/impl/field-update-rule-validator";
import { forFormulas, forStorage } from "#modules/com.tarvonel.client.dpxbizrules/src/impl/field-values";
import { formulasIn } from "#modules/com.tarvonel.client.dpxbizrules/src/impl/formula";
import type { FieldTypes, Verdicts } from "#modules/com.tarvonel.client.dpxbizrules/src/impl/rules";
import type { PageDescription } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import { computedInLines } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations/page-data/computed-in-lines";
import type { DPXDeliveryData, TransactionRecord } from "#modules/com.tarvonel.client.offline.sal.model/src/impl";
import { hasRight } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/rights";
import { currentIdOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import { decimalsIn } from "../checklists/questions.ts";
import { isSameValue, storedValue } from "../values.ts";
import { type Describes, fieldTypesOf, isFormula, ruleSets } from "./rule-sets.ts";

/**
 * Why formulas run. If one fails when a page is loaded or saved, nothing changes. In a "confirmed save" the technician has agreed
 * that its field stays as it is. After a "change" in records that formulas have filled before, none tells anew when something
 * was done, or counts a save twice; where one fails, its field stays as it is.
 */
export type Reason = "load" | "save" | "confirmed save" | "change";

export interface Computed {
  /** Those that formulas fill. */
  fields: UpdatableFields;
  /** What they have found for the header. */
  values: Record<string, unknown>;
  /** By field: the ids of the lines that they fill there, whatever has been typed. */
  lines: Record<string, string[]>;
  hasChanged: boolean;
}

/** Runs the formulas of a page on its records; the page need not be open. Nothing is computed where there are none, or one has failed. */
export function computeFields(
  page: PageDescription,
  objects: Describes,
  pageModel: DPXDeliveryData,
  reason: Reason,
  isKept?: FormulasRequest["isKept"],
): Verdicts & { computed?: Computed } {
  const rules = ruleSets(page, isFormula);
  if (Object.values(rules).every((set) => set.rules.length === 0)) return { errors: [], warnings: [] };
  const data = pageModel.getRawValues();
  const types = fieldTypesOf(objects);
  const described = Object.entries(objects);
  const validator = new FieldUpdateRuleValidator();
  const { response, errors, warnings } = validator.evaluateFieldUpdateRules({
    rules,
    data,
    fields: types,
    pageModel,
    recordTypeMaps: Object.fromEntries(described.map(([name, object]) => [name, object?.recordTypeInfos])),
    // else each save would find another value in the record than the server keeps, and send it again
    decimalsOf: (objectName, fieldName) => {
      const field = objects[objectName]?.fields.find(({ name }) => name === fieldName);
      return field && decimalsIn(field);
    },
    isKept,
    isRepeated: reason === "change",
  });
  const isStopped = warnings.length > 0 && (reason === "load" || reason === "save");
  if (errors.length > 0 || isStopped) return { errors, warnings };

  const fields = validator.getUpdatableFields();
  const { details, ...ofHeader } = fields;
  const ofLines = computedInLines(data.details, details);
  const hasChanged = write(data, response, { ofHeader, ofLines, types, objects });
  const values = Object.fromEntries(Object.keys(ofHeader).map((field) => [field, storedValue(data[field])]));
  // what was typed for a formula that has failed is still there
  const lines = warnings.length > 0 ? {} : filledIn(ofLines, completedFields(page));
  return { errors, warnings, computed: { fields, values, lines, hasChanged } };
}

/** The fields in which formulas merely round or complete what was typed. */
export function completedFields(page: PageDescription): string[] {
  const formulas = Object.values(ruleSets(page, isFormula)).flatMap(formulasIn);
  return formulas.filter(({ readsItself }) => readsItself).map(({ field }) => field);
}

function filledIn(ofLines: ReadonlyMap<TransactionRecord, object>, completed: string[]): Record<string, string[]> {
  const lines: Record<string, string[]> = {};
  for (const [{ Id }, fields] of ofLines) {
    if (!Id) continue;
    for (const field of Object.keys(fields).filter((name) => !completed.includes(name))) {
      lines[field] ??= [];
      lines[field].push(currentIdOf(Id));
    }
  }
  return lines;
}

/** Where what was found goes: the fields that formulas fill in the header and in each line. */
interface Places {
  ofHeader: object;
  ofLines: ReadonlyMap<TransactionRecord, object>;
  types: FieldTypes;
  objects: Describes;
}

/** Answers whether anything has changed. */
export function write(data: TransactionRecord, found: TransactionRecord, places: Places): boolean {
  let hasChanged = update(data, found, places.ofHeader, places);
  for (const [key, { lines }] of Object.entries(found.details ?? {})) {
    for (const [index, line] of data.details![key]!.lines.entries()) {
      if (update(line, lines[index]!, places.ofLines.get(line)!, places)) hasChanged = true;
    }
  }
  return hasChanged;
}

/** A save writes what differs from the record as it was read, so a result that is there already must leave it alone. */
function update(record: TransactionRecord, found: TransactionRecord, fields: object, places: Places): boolean {
  const { types, objects } = places;
  if (isLocked(record, objects)) return false;
  let hasChanged = false;
  for (const field of Object.keys(fields)) {
    const type = types[record.attributes?.type ?? ""]?.[field];
    // once a year an hour comes twice: a time that a formula only hands on would move to the first of them
    if (type === "datetime" && found[field] === forFormulas(unwrap(record[field]), type)) continue;
    const result = forStorage(found[field], type);
    const { fieldvalue } = (record[field] ?? {}) as Partial<WrappedValue>;
    const held = fieldvalue ? [fieldvalue.key, fieldvalue.value, unwrapByName(record[field])] : [record[field]];
    if (held.some((value) => isSameValue(value, result, type))) continue;
    record[field] = fieldvalue ? wrap(field, result) : result;
    hasChanged = true;
  }
  return hasChanged;
}

/** The org has it, and takes no changes of it from the technician. */
export function isLocked({ Id, attributes }: TransactionRecord, objects: Describes): boolean {
  return !hasRight("updateable", Id, objects[attributes?.type ?? ""]);
}
